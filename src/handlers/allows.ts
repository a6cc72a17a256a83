import type { Over, Person } from '../channels/person.ts'
import type { Box } from '../desktop/desktop.ts'

type Question = { text: string; detail: string; yes: string }

/** Asks before something that a page alone must not do. */
export async function allows(person: Person, question: Question, over: Over = 'caller'): Promise<boolean> {
  return (await person.ask(warning(question), over)) === 1
}

/** Return and Escape, pressed without reading, are a no. */
export function warning({ text, detail, yes }: Question): Box {
  return { kind: 'warning', title: 'Velloran', text, detail, buttons: ['Cancel', yes], cancel: 0, standard: 0 }
}
