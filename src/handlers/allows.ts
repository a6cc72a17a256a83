import type { Over, Person } from '../channels/person.ts'

/** Asks before something that a page alone must not do. Return and Escape, pressed without reading, are a no. */
export async function allows(
  person: Person,
  { text, detail, yes }: { text: string; detail: string; yes: string },
  over: Over = 'caller',
): Promise<boolean> {
  const buttons = ['Cancel', yes]
  const box = { kind: 'warning' as const, title: 'Velloran', text, detail, buttons, cancel: 0, standard: 0 }
  return (await person.ask(box, over)) === 1
}
