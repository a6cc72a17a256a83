import { randomBytes } from 'node:crypto'
import { type Branch, branchById, branchByName, branches, keepBranch } from '../../store/branches.ts'
import { atomically } from '../../store/database.ts'
import type { Copy } from '../copy.ts'
import { Failure } from '../failure.ts'
import { latestSave, moveCopy, stopAtStaged } from '../move-copy.ts'
import { positionOf } from '../position.ts'
import { changeCopy, type Run, readCopy } from '../run.ts'

const NO_BRANCH = '0'.repeat(32)

const VERBS: Record<string, (run: Run) => Promise<void>> = {
  archive: run => changeCopy(run, copy => archive(run, copy)),
  create: run => changeCopy(run, copy => create(run, copy)),
  info: run => readCopy(run, copy => info(run, copy)),
  list: run => readCopy(run, copy => list(run, copy)),
  switch: run => changeCopy(run, copy => switchTo(run, copy)),
}

export async function branch(run: Run): Promise<void> {
  const [what = ''] = run.call.words
  const verb = Object.hasOwn(VERBS, what) ? VERBS[what] : undefined
  if (!verb) throw new Failure(`kelm has no verb "branch ${what}"`)
  await verb(run)
}

function list({ out }: Run, copy: Copy): void {
  const current = positionOf(copy).branch.id
  for (const one of branches(copy.store)) {
    if (out.json) out.record('branchListEntry', branchEntry(one, one.id === current, 'local'))
    else if (!one.gone) out.line(`${one.id === current ? '* ' : ''}${one.name}`)
  }
}

function branchEntry(one: Branch, isCurrent: boolean, location: string): Record<string, unknown> {
  return {
    name: one.name,
    id: one.id,
    archived: one.gone,
    isCurrent,
    location,
    latest: one.latest ?? '',
    stack: one.start ? [{ branch: one.start.branch, revision: one.start.save }] : [],
  }
}

function info({ call, out }: Run, copy: Copy): void {
  const id = call.words[1]
  const one = id === undefined ? positionOf(copy).branch : branchById(copy.store, id)
  if (!one) throw new Failure(`there is no branch ${id} here`)
  out.record('branchInfo', {
    name: one.name,
    id: one.id,
    latest: one.latest ?? '',
    parent: one.start?.branch ?? NO_BRANCH,
  })
}

/** A branch at the working save. The copy stays where it is. */
function create({ call, out }: Run, copy: Copy): void {
  const name = branchName(call.words[1])
  if (branchByName(copy.store, name)) throw new Failure(`a branch named ${name} is here already`)
  const { branch: parent, save } = positionOf(copy)
  const start = save && { branch: parent.id, save: save.id }
  const id = randomBytes(16).toString('hex')
  atomically(copy.store, () =>
    keepBranch(copy.store, { id, name, latest: save?.id, start, gone: false, remote: undefined }),
  )
  out.line(`Created branch ${name}`)
}

function branchName(name = ''): string {
  if (name === '' || name.startsWith('-') || /[\0-\x1f\x7f]/.test(name))
    throw new Failure(`"${name}" cannot be a branch's name`)
  return name
}

function switchTo({ call, out }: Run, copy: Copy): void {
  const name = branchName(call.words[1])
  const target = branchByName(copy.store, name)
  if (!target) throw new Failure(`Invalid branch ${name}`)
  stopAtStaged(copy)
  const moved = moveCopy(copy, target, latestSave(copy, target), 'stop')
  const written = moved.filter(file => file.hash !== undefined)
  const bytes = written.reduce((sum, file) => sum + file.size, 0)
  for (const { path } of moved) out.record('revisionSyncFile', { path })
  out.record('revisionSyncProgress', {
    fileUpdate: written.length,
    fileDelete: moved.length - written.length,
    fileAutomerge: 0,
    fileUpdateTotal: written.length,
    fileDeleteTotal: moved.length - written.length,
    bytesUpdate: bytes,
    bytesUpdateTotal: bytes,
  })
  out.record('branchSwitchEnd', { name })
  if (!out.json) out.line(`Switched to branch ${name}`)
}

function archive({ call, out }: Run, copy: Copy): void {
  const target = branchByName(copy.store, call.words[1] ?? '')
  if (!target) throw new Failure(`branch ${call.words[1] ?? ''} was not found`)
  if (target.id === positionOf(copy).branch.id)
    throw new Failure('this copy stands on that branch: switch to another one first')
  atomically(copy.store, () => keepBranch(copy.store, { ...target, gone: true }))
  out.line(`Archived branch ${target.name}`)
}
