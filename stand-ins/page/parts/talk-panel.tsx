import type { Claim } from '../bridge.ts'
import { nameOf } from '../paths.ts'
import { choose, screen } from '../state/place.ts'
import { current } from '../state/projects.ts'
import { send } from '../state/sending.ts'
import { claim, claims, isTalkOpen } from '../state/talk.ts'
import { clock } from '../words.ts'
import { Icon } from './icon.tsx'
import { Empty, Refusal } from './note.tsx'
import { Said } from './said.tsx'
import { Say } from './say.tsx'
import { Tags } from './tags.tsx'

/** Tags, who is on it and what was said, of one file or of the whole project. */
export function TalkPanel({ path }: { path: string | undefined }) {
  if (!current.value?.vaultAt) {
    return (
      <aside class="talk" aria-label="Talk and tags">
        <TalkHead title="Talk" />
        <NotSent />
      </aside>
    )
  }
  return (
    <aside class="talk" aria-label="Talk and tags">
      <TalkHead title={path === undefined ? 'The whole project' : nameOf(path)} />
      {path !== undefined && <Tags path={path} />}
      {path !== undefined && <Claims path={path} />}
      <Said path={path} />
      <Say path={path} />
    </aside>
  )
}

/** Only what is in the cloud can be talked about. */
export function NotSent() {
  return (
    <Empty title="Talk begins in the cloud.">
      <p>Send the project, and the people you share it with can answer.</p>
      <Refusal of={send} />
      <button type="button" class="main" disabled={send.busy.value} onClick={() => send()}>
        {send.busy.value ? 'Sending' : 'Send it'}
      </button>
    </Empty>
  )
}

function TalkHead({ title }: { title: string }) {
  return (
    <div class="row title">
      <h2 class="grow cut">{title}</h2>
      <button
        type="button"
        class="bare"
        aria-label="Close talk and tags"
        title="Close (T)"
        onClick={() => (screen.value === 'talk' ? choose(undefined) : (isTalkOpen.value = false))}
      >
        <Icon name="close" />
      </button>
    </div>
  )
}

export const nameOfClaim = ({ kind, name, mine, of }: Claim): string => {
  if (mine) return 'You'
  return kind === 'agent' ? `${name ?? 'An AI agent'}${of ? `, ${of}'s` : ''}` : (name ?? 'Somebody')
}

function Claims({ path }: { path: string }) {
  const held = claims.value.find(({ ticket }) => ticket === path)
  return (
    <section>
      <div class="row">
        <span class="grow">
          {held
            ? `${nameOfClaim(held)} ${held.mine ? 'are' : 'is'} on it until ${clock(held.lapses)}.`
            : 'Nobody works on it.'}
        </span>
        {(!held || held.mine) && (
          <button type="button" disabled={claim.busy.value} onClick={() => claim(path, held !== undefined)}>
            {held ? 'Done with it' : "I'm on it"}
          </button>
        )}
      </div>
      <Refusal of={claim} />
    </section>
  )
}
