import { type Branch, branchByName } from '../../store/branches.ts'
import { type KeptSave, keptLine, parseSave, type Save } from '../../store/saves.ts'
import type { Copy } from '../copy.ts'
import { findSave } from '../find-save.ts'
import type { Output } from '../output/output.ts'
import { positionOf } from '../position.ts'
import { isOnline, type Run } from '../run.ts'
import { learn, withVault } from '../vault/vault.ts'
import { readCopy } from '../with-copy.ts'

const READ_AT_ONCE = 1000

/** Saves newest first, along first parents. */
export async function history(run: Run): Promise<void> {
  const { words, flags, values } = run.call
  await readCopy(run, async copy => {
    const named = values.get('--revision')
    const branch = await branchAsked(run, copy)
    const newest = flags.has('--remote')
      ? branch?.remote
      : values.has('--branch')
        ? branch?.latest
        : positionOf(copy).save?.id
    const most = Number(words[0] ?? 50)
    let count = 0
    const from = named === undefined ? newest : findSave(copy, named).id
    for (const save of keptLine(copy.store, from, Math.min(most, READ_AT_ONCE))) {
      if (flags.has('--only-branch') && save.id === branch?.start?.save) return
      if (count++ < most) printSave(run.out, save)
      if (count >= most) return
    }
  })
}

/** The branch that is spoken of: the copy's own or the one named. One that is not here is the vault's. */
async function branchAsked(run: Run, copy: Copy): Promise<Branch | undefined> {
  const name = run.call.values.get('--branch') ?? positionOf(copy).branch.name
  const here = branchByName(copy.store, name)
  if (!run.call.flags.has('--remote') && (here || !isOnline(run))) return here
  const learnt = await withVault(run, copy, vault => learn(copy, vault, { branches: [name] }))
  const theirs = learnt.branches.find(one => one.name === name || one.id === here?.id)
  return theirs && { ...theirs, remote: theirs.latest }
}

function printSave(out: Output, kept: KeptSave): void {
  if (out.json) out.records(linesOf(kept))
  else {
    const { metadata } = parseSave(kept.id, kept.record)
    out.line(`${kept.number} -> ${kept.id} ${metadata.find(([key]) => key === 'message')?.[1] ?? ''}`)
  }
}

/** A key and its value in the text of a save. */
const PAIR = /\[("[^"\\]*(?:\\.[^"\\]*)*"),("[^"\\]*(?:\\.[^"\\]*)*"|[^\]]*)\],?/g

/** Cut from the save's own text: to take it apart and write it anew would cost most of a long read's time. */
function linesOf({ id, number, record }: KeptSave): string {
  const parents = record.slice(record.indexOf('['), record.indexOf(']') + 1)
  const metadata = record.slice(record.indexOf(',"metadata":[') + 13, -2)
  return (
    `{"tagName":"revisionHistoryEntry","data":{"revisionNumber":${number},"revision":"${id}","parent":${parents}}}\n` +
    metadata.replace(PAIR, '{"tagName":"metadata","data":{"key":$1,"value":{"data":$2}}}\n')
  )
}

export function printMetadata(out: Output, save: Save): void {
  for (const [key, data] of save.metadata) out.record('metadata', { key, value: { data } })
}
