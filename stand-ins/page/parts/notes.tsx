import type { ComponentChildren } from 'preact'
import { useEffect } from 'preact/hooks'
import { Icon, type IconName } from '../icons/icon.tsx'
import { sentence } from '../reword-refusals.ts'
import type { Action } from '../state/button-action.ts'
import { told } from '../state/just-done.ts'
import { isAside, screen } from '../state/place.ts'

type Given = { icon: IconName; bad?: boolean; children: ComponentChildren }

export function Note({ icon, bad, children }: Given) {
  return (
    <div class={bad ? 'note bad' : 'note'} role={bad ? 'alert' : 'status'}>
      <Icon name={icon} />
      {children}
    </div>
  )
}

// biome-ignore lint/suspicious/noExplicitAny: whatever the action is given
type AnyAction = Action<any[]>

/** What became of an action that was not done, where it was asked for. */
export function Refusal({ of, children }: { of: AnyAction; children?: ComponentChildren }) {
  const refused = of.refused.value
  // Whoever comes back to the settings, or to the list of projects, may have done what was missing.
  useEffect(() => (isAside(screen.peek()) || screen.peek() === 'projects' ? of.forget : undefined), [of])
  if (!refused) return null
  if (refused.broken) return <Unread why={refused.error} again={() => of.again()} />
  return (
    <Note icon="warning" bad>
      <span class="grow">{sentence(refused.error)}</span>
      {children}
    </Note>
  )
}

/** A call that failed, and the way to make it again. */
export function Unread({ why, again }: { why: string; again(): void }) {
  return (
    <Note icon="warning" bad>
      <span class="grow">
        <b>That did not work. </b>
        {sentence(why)}
      </span>
      <button type="button" onClick={again}>
        Try again
      </button>
    </Note>
  )
}

/** What was just done, until it is closed or the person does something else. */
export function JustDone() {
  if (!told.value) return null
  return (
    <div class="note">
      <Icon name="done" />
      <span class="grow">{told.value}</span>
      <button type="button" class="bare" aria-label="Close" onClick={() => (told.value = undefined)}>
        <Icon name="close" />
      </button>
    </div>
  )
}

/** One sentence and the next step, where there is nothing to list. */
export function Empty({ title, children }: { title: string; children?: ComponentChildren }) {
  return (
    <div class="none">
      <b>{title}</b>
      {children}
    </div>
  )
}
