import { getSave } from '../../store/saves.ts'
import { openClashes } from '../clashes.ts'
import type { Copy } from '../copy.ts'
import { positionOf, waitingMerge } from '../position.ts'
import { type Run, readCopy } from '../run.ts'
import { changedLinks, stagedFiles } from '../staged.ts'

const NONE = '0'.repeat(64)

export async function status(run: Run): Promise<void> {
  await readCopy(run, copy => (run.out.json ? record(run, copy) : lines(run, copy)))
}

function record({ out }: Run, copy: Copy): void {
  const { branch, save } = positionOf(copy)
  const numberOf = (id: string | undefined) => (id === undefined ? 0 : (getSave(copy.store, id)?.number ?? 0))
  out.record('repositoryStatusRevision', {
    revision: save?.id ?? '',
    revisionNumber: save?.number ?? 0,
    revisionLocal: branch.latest ?? '',
    revisionLocalNumber: numberOf(branch.latest),
    revisionRemote: branch.remote ?? NONE,
    revisionRemoteNumber: numberOf(branch.remote),
    branchName: branch.name,
    branch: branch.id,
    isLocalAhead: 0,
    remoteAvailable: 0,
    remoteAuthorized: 0,
  })
}

function lines({ out }: Run, copy: Copy): void {
  const { branch, save } = positionOf(copy)
  out.line(`Repository ${copy.repository}`)
  out.line(`On branch ${branch.name}${save ? ` revision ${save.number} -> ${save.id}` : ''}`)
  if (branch.remote) out.line(`Remote revision ${getSave(copy.store, branch.remote)?.number ?? 0} -> ${branch.remote}`)
  const merge = waitingMerge(copy)
  if (merge) out.line(`Pending merge, incoming revision ${merge.incoming}`)
  out.line('Changes staged for commit:')
  for (const { path, before, after } of stagedFiles(copy)) out.line(`${letter(before, after)} ${path}`)
  for (const link of changedLinks(copy)) out.line(`${link.letter} ${link.path}`)
  const clashes = openClashes(copy.store)
  if (clashes.length > 0) out.line('Changes in conflict:')
  for (const { path, base, mine, theirs } of clashes)
    out.line(`${letter(base, mine)} ${path} (${letter(base, theirs)})!`)
}

function letter(before: unknown, after: unknown): string {
  return after ? (before ? 'M' : 'A') : 'D'
}
