import type { ComponentType } from 'preact'
import { useAnswer } from '../state/answer.ts'
import { Ghosts } from './nothing-to-list.tsx'
import { Unread } from './refusal.tsx'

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
