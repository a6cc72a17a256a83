import { readSuperposed } from '../../src/vault/copy/clashes/beside/superposition-record.ts'
import type { SharedCopy } from '../support/shared-project.ts'
import type { World } from './world.ts'

/** What only makes, brings, sends or merges saves, and so ends no clash that nobody has settled. */
const SAVING = new Set(['save', 'saveSome', 'savePart', 'push', 'saveItself', 'pull', 'catchUp', 'mergeBranch'])
/** What may settle a clash. Any other deed takes the copy to where the clash is not open, and ends it for nobody. */
const SETTLING = new Set([
  'settle',
  'resolve',
  'typing',
  'editor',
  'killed',
  'besides',
  'crossing',
  'bothSettle',
  'away',
  'full',
])

/** Every version that waits beside a file, with the file it is of. */
export function openVersions({ root }: SharedCopy): Set<string> {
  const { paths } = readSuperposed(root)
  return new Set(
    Object.entries(paths).flatMap(([path, { versions }]) =>
      versions.map(({ save, by }) => `${path} by ${by} of ${save}`),
    ),
  )
}

/** A clash that a step has ended although nobody settled it. */
export function endedByNobody(
  { settled }: World,
  copy: SharedCopy,
  deed: string,
  before: ReadonlySet<string>,
): string | undefined {
  const after = openVersions(copy)
  const ended = [...before].filter(version => !after.has(version))
  if (SETTLING.has(deed)) for (const version of ended) settled.add(version)
  return SAVING.has(deed) ? ended.find(version => !settled.has(version)) : undefined
}
