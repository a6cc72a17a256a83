import { effect, signal } from '@preact/signals'
import { project } from './place.ts'

type Asked = { title: string; text: string; verb: string; answered(yes: boolean): void }

export const asked = signal<Asked | undefined>()

/** Asks before something that is hard to undo in the open project. The button repeats the verb. */
export function sure(title: string, text: string, verb: string): Promise<boolean> {
  answer(false)
  return new Promise(answered => {
    asked.value = { title, text, verb, answered }
  })
}

export function answer(yes: boolean): void {
  const { answered } = asked.peek() ?? {}
  asked.value = undefined
  answered?.(yes)
}

// A yes would be done to the other project, which a link or a terminal may have opened.
effect(() => {
  void project.value
  answer(false)
})
