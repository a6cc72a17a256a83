import type { Save } from './bridge.ts'
import { nameOf } from './paths.ts'

/** A longer message would push the files of its save out of sight. */
const MOST = 200

/** What Velloran writes into saves of its own, as in `save-message.ts`, and how a person would say it. A list shows no room for whole paths. */
const OWN: [RegExp, (...found: string[]) => string][] = [
  [/^auto: changes while away$/, () => 'When Velloran started'],
  [/^checkpoint: /, () => 'Saved by itself'],
  [/^(?:merge|superposition: both lists of clashes joined)$/, () => "Together with others' saves"],
  [/^Merge (.+) into main$/, line => `${line} came into the main line`],
  [/^restored #(\d{1,7})$/, version => `Back to save ${version}`],
  [/^restored #[0-9a-f]{8}$/, () => 'Back to an earlier save'],
  [/^restored (.+)$/, path => `${nameOf(path)} came back`],
  [/^(.+) before an earlier version came back$/, name => `${name} before that`],
  [/^(.+) before (?:it was|they were) settled$/, path => `${nameOf(path)} as it was typed`],
  [/^superposition: (.+) kept in two versions\b/, path => `${nameOf(path)} in two versions`],
  [/^settled (.+): kept the file as it is$/, path => `${nameOf(path)}: both changes in one`],
  [/^settled (.+): kept (?:the (?:saved|other) version|mine|theirs)$/, path => `${nameOf(path)}: one version chosen`],
  [/^settled (.+): (kept .+)$/, (path, how) => `${nameOf(path)}: ${how}`],
  [/^resolved: /, () => 'One version chosen'],
  [/^settled (.+) before pushing$/, path => `${nameOf(path)} settled`],
  [/^(?:auto|superposition): (.)(.+)$/, (first, more) => first.toUpperCase() + more],
]

/** What a save is called: its message, or words for one that Velloran made by itself. Empty where nobody said anything. */
export function titleOf({ message, version }: Pick<Save, 'message' | 'version'>): string {
  const whole = message.trim().split('\n', 1)[0]!
  if (whole === 'initial version' && version === 1) return 'The first save'
  if (['initial version', 'saved by you', ''].includes(whole)) return ''
  for (const [form, said] of OWN) {
    const found = form.exec(whole)
    if (found) return said(...found.slice(1))
  }
  return whole.length > MOST ? `${whole.slice(0, MOST)}…` : whole
}
