import { signal } from '@preact/signals'
import { type PastClash, velloran } from '../bridge.ts'
import { called } from '../words.ts'
import { ofProject, onceMore } from './of-project.ts'
import { authors } from './time.ts'

/** All clashes of the project, the settled ones too. */
const pastClashes = signal<PastClash[]>([])

export const refreshPastClashes = onceMore(() =>
  ofProject(
    at => velloran.vaultSuperposedAll(at).catch(() => undefined),
    found => void (pastClashes.value = found ? [...found.open, ...found.settled] : []),
  ),
)

/** The versions of a file that clashes set aside. Its own history passes them by. */
export function setAside(path: string) {
  return pastClashes.value
    .filter(clash => clash.path === path)
    .flatMap(({ versions, opened }) =>
      opened
        ? versions
            .filter(({ deleted }) => !deleted)
            .map(({ save, label }) => ({
              signature: save,
              version: opened.number,
              date: opened.date,
              change: 'M',
              path,
              whose: called(label, [label], authors.value),
            }))
        : [],
    )
}
