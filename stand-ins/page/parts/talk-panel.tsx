import { useState } from 'preact/hooks'
import { type Claim, type Entry, velloran } from '../bridge.ts'
import { keyName } from '../keys.ts'
import { nameOf } from '../paths.ts'
import { useAnswer } from '../state/answer.ts'
import { isMe } from '../state/me.ts'
import { choose, project, screen } from '../state/place.ts'
import { current } from '../state/projects.ts'
import { send } from '../state/sending.ts'
import { claim, claims, counts, isTalkOpen, say, tag, tags, talks, targetOf } from '../state/talk.ts'
import { clock, when } from '../words.ts'
import { Icon } from './icon.tsx'
import { Empty, Refusal, Unread } from './note.tsx'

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
      <TalkHead title={path === undefined ? 'The whole project' : 'Tags'} />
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
      <h2 class="grow">{title}</h2>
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

function Tags({ path }: { path: string }) {
  const [isAdding, add] = useState(false)
  return (
    <section>
      <div class="tags">
        {tags.value.get(path)?.map(word => (
          <span class="tag" key={word}>
            {word}
            <button type="button" aria-label={`Take ${word} off`} onClick={() => tag(path, [], [word])}>
              <Icon name="close" />
            </button>
          </span>
        ))}
        {isAdding ? (
          <form
            class="tag"
            onSubmit={event => {
              event.preventDefault()
              const word = new FormData(event.currentTarget).get('tag')?.toString().trim()
              add(false)
              if (word) void tag(path, [word], [])
            }}
          >
            <input
              type="text"
              name="tag"
              list="tags"
              aria-label="New tag"
              ref={field => field?.focus()}
              onBlur={() => add(false)}
            />
            <datalist id="tags">
              {counts.value.map(word => (
                <option key={word} value={word} />
              ))}
            </datalist>
          </form>
        ) : (
          <button type="button" class="tag bare" disabled={tag.busy.value} onClick={() => add(true)}>
            <Icon name="add" />
            Add a tag
          </button>
        )}
      </div>
      <Refusal of={tag} />
    </section>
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
        <span class="grow">{held ? `${nameOfClaim(held)}, until ${clock(held.lapses)}` : 'Nobody works on it.'}</span>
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

function Said({ path }: { path: string | undefined }) {
  const { answer, failed, again } = useAnswer(
    () => velloran.vaultThreadRead(project.peek()!, targetOf(path), {}),
    [path, talks.value],
  )
  if (failed) return <Unread why={failed} again={again} />
  const entries = answer?.ok ? answer.entries : []
  if (answer && entries.length === 0) return <Empty title="Nobody has said anything yet." />
  return (
    <ol class="say scroll" ref={list => list?.scrollTo(0, list.scrollHeight)}>
      {entries.map(entry => (
        <One key={entry.id} entry={entry} />
      ))}
    </ol>
  )
}

export const nameOfAuthor = ({ author: { kind, name } }: Entry): string =>
  personal(name?.split('<', 1)[0]?.trim()) || (kind === 'agent' ? 'An AI agent' : 'Somebody')

const personal = (name = '') => (isMe(name) ? 'You' : name)

function One({ entry }: { entry: Entry }) {
  return (
    <li class={entry.replyTo ? 'to' : ''}>
      <b>{nameOfAuthor(entry)}</b>{' '}
      <small>
        {when(entry.at)}
        {entry.save?.number ? `, at save ${entry.save.number}` : ''}
      </small>
      <div>{entry.text}</div>
    </li>
  )
}

function Say({ path }: { path: string | undefined }) {
  const [text, setText] = useState('')
  const label = `Say something about ${path === undefined ? 'the project' : nameOf(path)}`
  const post = async () => {
    if (text.trim() === '') return
    await say(path, text)
    if (!say.refused.value) setText('')
  }
  return (
    <form
      class="save"
      onSubmit={event => {
        event.preventDefault()
        void post()
      }}
    >
      <Refusal of={say} />
      <textarea
        placeholder={label}
        aria-label={label}
        value={text}
        onInput={event => setText(event.currentTarget.value)}
        onKeyDown={event => {
          if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) void post()
        }}
      />
      <button type="submit" class="main" disabled={say.busy.value || text.trim() === ''}>
        {say.busy.value ? 'Sending' : 'Send'} <kbd>{keyName('Enter')}</kbd>
      </button>
    </form>
  )
}
