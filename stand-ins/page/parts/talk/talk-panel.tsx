import { nameOf } from '../../paths.ts'
import { choose, file, screen } from '../../state/place.ts'
import { current } from '../../state/projects.ts'
import { isTalkOpen } from '../../state/talk.ts'
import { Icon } from '../icon.tsx'
import { Claims } from './claims.tsx'
import { NotSent } from './not-sent.tsx'
import { Tags } from './tags.tsx'
import { TalkPosts } from './talk-posts.tsx'
import { WritePost } from './write-post.tsx'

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
      <TalkPosts key={path} path={path} />
      <WritePost path={path} />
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
