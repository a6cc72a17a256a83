import { signal } from '@preact/signals'
import { type PastClash, velloran } from '../bridge.ts'
import { nameOf } from '../paths.ts'
import { called } from '../people-names.ts'
import { ofProject, onceMore } from './of-project.ts'
import { authors } from './time-line.ts'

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

/** Of a file that a settled clash left beside the other one, such as "cover~ben.png", whose cover.png it is. */
export function besideTold(path: string): string | undefined {
  const [, before = '', word, end = ''] = /^(.+)~([^~/]+?)(\.[^.~/]+)?$/.exec(path) ?? []
  if (!word) return undefined
  for (const clash of pastClashes.value) {
    const labels = [clash.kept, ...clash.versions].map(({ label }) => label)
    const label = clash.path === before + end && labels.find(one => word.startsWith(one))
    if (label) return `${nameOf(clash.path)} as ${called(label, labels, authors.value)} had it`
  }
  return undefined
}
