import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import type { Entry, Unsent } from '../bridge.ts'
import { until, when } from '../dates.ts'
import { focusSoon } from '../focus.ts'
import { Icon } from '../icons/icon.tsx'
import { keyName } from '../key-names.ts'
import { nameOf } from '../paths.ts'
import { agentOf, capital, nameOfAuthor, nameOfClaim } from '../people-names.ts'
import { sentence } from '../reword-refusals.ts'
import { draft, writeDraft } from '../state/drafts.ts'
import { changes } from '../state/file-versions.ts'
import { onlyReads, send } from '../state/get-and-send.ts'
import { choose, file, go, project, screen } from '../state/place.ts'
import { current, isFolderGone } from '../state/projects.ts'
import {
  agents,
  claim,
  claims,
  draftOn,
  isShut,
  isTalkOpen,
  keptOn,
  postsOn,
  rewrite,
  say,
  talks,
  unsent,
} from '../state/talk.ts'
import { CannotSave } from './cannot-save.tsx'
import { LongText } from './compare/texts.tsx'
import { useAnswer } from './loading.tsx'
import { Empty, Note, Refusal, Unread } from './notes.tsx'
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
  // Else the file that was talked about last would take the place of the project once that is known.
  const stay = () => screen.peek() === 'talk' && file.peek() === undefined && choose('')
  return (
    <aside class="talk" aria-label="Talk and tags" onFocusCapture={stay}>
      <TalkHead title={path === undefined ? 'The whole project' : nameOf(path)} />
      {path !== undefined && <Tags path={path} />}
      {path !== undefined && <Claims path={path} />}
      {path !== undefined && <SaidBefore path={path} />}
      <TalkPosts key={path} path={path} />
      {!isShut.value && <WritePost path={path} />}
    </aside>
  )
}

let opener: Element | null = null

/** Opens the talk, ready to write in, or closes it. */
export function turnTalk(): void {
  if (isTalkOpen.peek()) closeTalk()
  else {
    opener = document.activeElement
    isTalkOpen.value = true
    // Somebody quick may be in another field by then.
    setTimeout(() => {
      if (document.activeElement === opener) document.querySelector<HTMLElement>('.talk textarea')?.focus()
    })
  }
}

/** What had the focus gets it back. */
export function closeTalk(): void {
  const { activeElement } = document
  if (activeElement instanceof HTMLElement && activeElement.closest('.talk')) {
    activeElement.blur()
    if (opener instanceof HTMLElement) opener.focus()
  }
  isTalkOpen.value = false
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
        onClick={() => (screen.value === 'talk' ? choose(undefined) : closeTalk())}
      >
        <Icon name="close" />
      </button>
    </div>
  )
}

/** Only what is in the cloud can be talked about. */
export function NotSent() {
  if (isFolderGone.value) return <CannotSave />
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

/** Who works on a file now. */
function Claims({ path }: { path: string }) {
  const held = claimOn(path)
  return (
    <section>
      <div class="row">
        <span class="grow">{whoIsOn(path) ?? 'Nobody works on it.'}</span>
        {(!held || held.mine) && !onlyReads.value && (
          <button type="button" disabled={claim.busy.value} onClick={() => claim(path, held !== undefined)}>
            {held ? 'Done with it' : "I'm on it"}
          </button>
        )}
      </div>
      <Refusal of={claim} />
    </section>
  )
}

const claimOn = (path: string) => claims.value.find(({ ticket }) => ticket === path)

/** "Ben is on it until 14:02." */
export function whoIsOn(path: string): string | undefined {
  const held = claimOn(path)
  if (held) return `${nameOfClaim(held)} ${held.mine ? 'are' : 'is'} on it until ${until(held.lapses)}.`
  const working = agents.value.find(({ on }) => on === path)
  return working && `${capital(agentOf(working.name, working.whose))} works on it.`
}

/** The same of a file that somebody else wants to themselves for a while: two may be changing it. */
export const whoElseIsOn = (path: string): string | undefined =>
  claimOn(path)?.mine === false ? whoIsOn(path) : undefined

/** What was said about a file stays with the name that it had then. */
function SaidBefore({ path }: { path: string }) {
  const names = new Set(changes.value?.map(one => one.path))
  const former = [...names].filter(name => name !== path && keptOn(name).length > 0)
  return former.map(name => (
    <section key={name}>
      <button type="button" onClick={() => go('talk', { file: name })}>
        What was said when it was {nameOf(name) === nameOf(path) ? name : nameOf(name)}
      </button>
    </section>
  ))
}

/** What was said about a file, or about the whole project. */
function TalkPosts({ path }: { path: string | undefined }) {
  const [pages, setPages] = useState(1)
  const { answer, failed, again } = useAnswer(() => postsOn(path, pages), [path, talks.value, pages])
  const list = useRef<HTMLOListElement>(null)
  const fromEnd = useRef(0)
  // What is kept here is there at once: the cloud may be long in answering.
  const entries = answer ? (answer.ok ? answer.entries : []) : keptOn(path)
  const late = unsent.value.filter(one => one.path === path && !entries.some(({ sentAs }) => sentAs === one.id))
  const many = late.length + entries.length
  // The newest stands at the end. Whoever asked for earlier ones stays at those that they read.
  useLayoutEffect(() => {
    list.current?.scrollTo(0, list.current.scrollHeight - fromEnd.current)
    fromEnd.current = 0
  }, [path, entries[0]?.id, entries.at(-1)?.id, late.length])
  const showEarlier = () => {
    fromEnd.current = list.current!.scrollHeight - list.current!.scrollTop
    setPages(pages + 1)
  }
  const writeAnew = async (post: Unsent) => {
    await rewrite(post)
    focusSoon(() => document.querySelector<HTMLElement>('.talk textarea'))
  }
  if (failed) return <Unread why={failed} again={again} />
  // Why nothing can be read at all stands with the list.
  if (answer?.ok === false && late.length === 0)
    return <Empty title={talks.value ? sentence(answer.error) : 'What was said is not here.'} />
  if (answer && many === 0) return <Empty title="Nobody has said anything yet." />
  return (
    <>
      {answer?.ok && answer.offline && (
        <Note icon="offline">
          <span>The cloud does not answer. This is from {when(answer.offline.fetchedAt)}.</span>
        </Note>
      )}
      <ol class="say scroll" ref={list}>
        {answer?.ok && answer.more && (
          <li>
            <button type="button" onClick={showEarlier}>
              Show earlier ones
            </button>
          </li>
        )}
        {entries.map(entry => (
          <One key={entry.id} entry={entry} />
        ))}
        {late.map(post => (
          <li key={post.id}>
            <b>You</b> <small>{post.refused ? `Not sent. ${sentence(post.refused)}` : 'waits to be sent'}</small>
            <div>{post.text}</div>
            {post.refused && (
              <button type="button" disabled={rewrite.busy.value} onClick={() => writeAnew(post)}>
                Write it anew
              </button>
            )}
          </li>
        ))}
      </ol>
      <Refusal of={rewrite} />
    </>
  )
}

function One({ entry }: { entry: Entry }) {
  return (
    <li class={entry.replyTo ? 'to' : ''}>
      <b>{nameOfAuthor(entry)}</b>{' '}
      <small>
        {when(entry.at)}
        {entry.save?.number ? `, at save ${entry.save.number}` : ''}
        {entry.pinned && ', pinned'}
      </small>
      <div>
        <LongText text={entry.text} />
      </div>
    </li>
  )
}

function WritePost({ path }: { path: string | undefined }) {
  const about = draftOn(path)
  const text = draft(about)
  const label = `Say something about ${path === undefined ? 'the project' : nameOf(path)}`
  const post = async () => {
    if (text.trim() === '' || say.busy.value) return
    const at = project.peek()
    await say(path, text)
    // What was written meanwhile is the next one.
    if (!say.refused.value && draft(about, at) === text) writeDraft(about, '', at)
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
        onInput={event => writeDraft(about, event.currentTarget.value)}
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
