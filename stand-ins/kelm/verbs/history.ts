import { branchByName } from '../../store/branches.ts'
import { line, type Save } from '../../store/saves.ts'
import type { Copy } from '../copy.ts'
import { Failure } from '../failure.ts'
import { findSave } from '../find-save.ts'
import type { Output } from '../output.ts'
import { positionOf } from '../position.ts'
import { type Run, readCopy } from '../run.ts'

export async function history(run: Run): Promise<void> {
  await readCopy(run, copy => {
    const most = Number(run.call.words[0] ?? 50)
    let count = 0
    for (const save of rows(run, copy)) {
      if (count++ >= most) return
      printSave(run.out, save)
    }
  })
}

function* rows(run: Run, copy: Copy): Generator<Save> {
  const { values, flags } = run.call
  const named = values.get('--revision')
  const branchName = values.get('--branch')
  const branch = branchName === undefined ? positionOf(copy).branch : branchByName(copy.store, branchName)
  if (!branch) throw new Failure(`there is no branch ${branchName} here`)
  const from = named !== undefined ? findSave(copy, named) : undefined
  const start = from?.id ?? (branchName === undefined ? positionOf(copy).save?.id : branch.latest)
  for (const save of line(copy.store, start)) {
    if (flags.has('--only-branch') && save.id === branch.start?.save) return
    yield save
  }
}

export function printSave(out: Output, save: Save, more: Record<string, unknown> = {}): void {
  if (!out.json) {
    out.line(`${save.number} -> ${save.id} ${save.metadata.find(([key]) => key === 'message')?.[1] ?? ''}`)
    return
  }
  out.record('revisionHistoryEntry', { revisionNumber: save.number, revision: save.id, parent: save.parents, ...more })
  printMetadata(out, save)
}

export function printMetadata(out: Output, save: Save): void {
  for (const [key, data] of save.metadata) out.record('metadata', { key, value: { data } })
}
