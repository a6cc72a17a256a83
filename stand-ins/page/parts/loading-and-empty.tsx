import type { ComponentChildren, ComponentType } from 'preact'
import { useAnswer } from '../state/use-answer.ts'
import { Unread } from './notes.tsx'

/** Grey rows in place of what is still on its way. */
export function Ghosts() {
  return (
    <div class="scroll" aria-busy="true">
      {[60, 45, 70, 50, 65].map(wide => (
        <div class="file" key={wide}>
          <span class="thumb ghost" />
          <span class="grow">
            <i class="ghost" style={{ width: `${wide}%` }} />
            <i class="ghost" style={{ width: `${wide / 2}%` }} />
          </span>
        </div>
      ))}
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

/** A part of the page whose program is loaded when somebody first comes to it. */
export function later<Given extends object>(load: () => Promise<ComponentType<Given>>): ComponentType<Given> {
  let Loaded: ComponentType<Given> | undefined
  return function Later(given) {
    const { failed, slow, again } = useAnswer(async () => (Loaded ??= await load()), [])
    if (Loaded) return <Loaded {...given} />
    if (failed) return <Unread why={failed} again={again} />
    return slow ? <Ghosts /> : null
  }
}
