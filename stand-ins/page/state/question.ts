import { signal } from '@preact/signals'

type Asked = { title: string; text: string; verb: string; answered(yes: boolean): void }

export const asked = signal<Asked | undefined>()

/** Asks before something that is hard to undo. The button repeats the verb. */
export function sure(title: string, text: string, verb: string): Promise<boolean> {
  return new Promise(answered => {
    asked.value = { title, text, verb, answered }
  })
}
