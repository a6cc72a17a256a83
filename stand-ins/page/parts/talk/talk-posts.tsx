/*
 * Lists what was said, with the posts that still wait or were refused after it. An answer from
 * postsOn is joined with the unsent posts at each drawing, and a change of talks or of the number
 * of pages asks for it again. A refused post can be taken back through rewrite, after which the
 * field for writing gets the focus.
 */
import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import type { Entry, Unsent } from '../../bridge.ts'
import { when } from '../../dates.ts'
import { focusSoon } from '../../focus.ts'
import { agentOf, capital, isMe } from '../../people-names.ts'
import { sentence } from '../../reword-refusals.ts'
import { useAnswer } from '../../state/answer.ts'
import { postsOn, rewrite, talks, unsent } from '../../state/talk.ts'
import { LongText } from '../compare/long-text.tsx'
import { Empty } from '../nothing-to-list.tsx'
import { Note, Refusal, Unread } from '../refusal.tsx'

/** What was said about a file, or about the whole project. */
export function TalkPosts({ path }: { path: string | undefined }) {
  const [pages, setPages] = useState(1)
  const { answer, failed, again } = useAnswer(() => postsOn(path, pages), [path, talks.value, pages])
  const list = useRef<HTMLOListElement>(null)
  const fromEnd = useRef(0)
  const entries = answer?.ok ? answer.entries : []
  // A post may be in both lists for a while. Once an entry carries its id as sentAs, the waiting
  // one is left out, else it would be shown twice.
  const late = unsent.value.filter(one => one.path === path && !entries.some(({ sentAs }) => sentAs === one.id))
  const many = late.length + entries.length
  // The newest stands at the end. Whoever asked for earlier ones stays at those that they read.
  useLayoutEffect(() => {
    // With 0 kept, this goes to the very end. Had 900 been kept and the list grown from 1000 to
    // 1600, it goes to 700, where the same post is at the top.
    list.current?.scrollTo(0, list.current.scrollHeight - fromEnd.current)
    fromEnd.current = 0
  }, [path, entries[0]?.id, entries.at(-1)?.id, late.length])
  const showEarlier = () => {
    // The distance is measured from the end, since earlier posts are put in above and would shift
    // any distance from the top.
    fromEnd.current = list.current!.scrollHeight - list.current!.scrollTop
    setPages(pages + 1)
  }
  const writeAnew = async (post: Unsent) => {
    await rewrite(post)
    focusSoon(() => document.querySelector<HTMLElement>('.talk textarea'))
  }
  if (failed) return <Unread why={failed} again={again} />
  if (answer?.ok === false && talks.value && late.length === 0) return <Empty title={sentence(answer.error)} />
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
            <b>You</b> <small>{post.refused ? `not sent: ${post.refused}` : 'waits to be sent'}</small>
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

/**
 * A person's name ends before the first "<", so "Ann <x>" gives "Ann". An empty result becomes
 * "Somebody".
 */
export const nameOfAuthor = ({ author: { kind, name, of } }: Entry): string =>
  kind === 'agent' ? capital(agentOf(name, of)) : personal(name?.split('<', 1)[0]?.trim()) || 'Somebody'

const personal = (name = '') => (isMe(name) ? 'You' : name)

function One({ entry }: { entry: Entry }) {
  return (
    <li class={entry.replyTo ? 'to' : ''}>
      <b>{nameOfAuthor(entry)}</b>{' '}
      <small>
        {when(entry.at)}
        {entry.save?.number ? `, at save ${entry.save.number}` : ''}
      </small>
      <div>
        <LongText text={entry.text} />
      </div>
    </li>
  )
}
