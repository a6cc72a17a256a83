import { mkdirSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { isHash } from '../../../base/ids.ts'
import { refusedBy } from '../../../base/refused.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { insideCopy } from '../../../base/stored-path.ts'
import { machineId } from '../../../install/machine-id.ts'
import { type ChangedFile, projectStatusQuiet, unsavedPlaces } from '../../history/project-status.ts'
import { changedPlaces, versionDiffQuiet } from '../../history/version-diff.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import {
  endOldSettleFirst,
  endSettleFirst,
  readSettleFirst,
  type SettleFirstRecord,
} from '../clashes/beside/settle-first-record.ts'
import { refuseOutOfView } from '../clashes/settle-plan.ts'
import { commitVersion } from '../saves/commit/commit.ts'
import type { PushOutcome } from '../transfer/push-failure.ts'
import { pushNow } from '../transfer/push-now.ts'
import { layTheirs, type WouldClash } from './lay-theirs.ts'
import { type Line, readLine, vaultDiff } from './shared-line.ts'

type SettleFirstAnswer =
  | { ok: boolean; settled: string[]; push: PushOutcome; error?: string; code?: string }
  | WouldClash
  | { ok: false; error: string; code?: string }

/**
 * A push that meets no clash: what others changed too is first laid beside the person's files. Once they have settled
 * them and ask again, those files are saved and pushed.
 */
export async function settleFirstPush(root: string): Promise<SettleFirstAnswer> {
  try {
    // A new record would not know the copies beside of one that is void, and the next save would take them.
    await holdingCopy(root, async () => ({ ended: endOldSettleFirst(root) }))
    const line = await readLine(root)
    const { clashes, settled, earlier } = await findClashes(root, line)
    refuseOutOfView(root, [...clashes, ...settled])
    if (clashes.length > 0) return await layTheirs(root, line, clashes, settled, earlier)
    if (settled.length > 0) await saveSettled(root, line.newest, settled, earlier)
    const push = await pushNow(root)
    return {
      ok: push.ok,
      settled,
      push,
      ...(push.ok ? {} : { error: push.error ?? 'push failed', ...(push.code ? { code: push.code } : {}) }),
    }
  } catch (error) {
    return refusedBy(error)
  }
}

type Clashes = { clashes: string[]; settled: string[]; earlier: SettleFirstRecord | null }

/** The files that others and this copy both changed, but for those that the person has settled since. */
async function findClashes(root: string, line: Line): Promise<Clashes> {
  const [theirs, mine] = [await changedByOthers(line), await changedHere(root, line)]
  const earlier = readSettleFirst(root)
  const settled = earlier ? await stillSettled(line, earlier) : []
  const clashes = theirs.filter(
    path => mine.has(path) && !/^\.(?:velloran|quarn)\//.test(path) && !settled.includes(path),
  )
  return { clashes: clashes.sort(), settled: settled.sort(), earlier }
}

async function changedByOthers({ repository, shared, newest, here }: Line): Promise<string[]> {
  if (!shared || !isHash(newest) || newest === here || newest === shared) return []
  const changed = await vaultDiff(repository, shared, newest)
  if (!changed) throw new Error('could not read from the vault what others changed')
  return changed
}

async function changedHere(root: string, { shared, here }: Line): Promise<Set<string>> {
  const changed = new Set<string>()
  if (shared && shared !== here) {
    const diff = await versionDiffQuiet(root, shared, here)
    if (!diff.ok) throw new Error(diff.error || 'could not read what this copy changed')
    for (const path of changedPlaces(diff.files)) changed.add(path)
  }
  for (const path of unsavedPlaces(await unsavedChanges(root))) changed.add(path)
  return changed
}

async function unsavedChanges(root: string): Promise<ChangedFile[]> {
  const status = await projectStatusQuiet(root)
  if (!status.ok) throw new Error(status.error || 'could not read what changed')
  return status.files
}

async function stillSettled({ repository, newest }: Line, earlier: SettleFirstRecord): Promise<string[]> {
  if (newest === '') return []
  if (earlier.against === newest) return [...earlier.paths]
  const landed = await vaultDiff(repository, earlier.against, newest)
  if (!landed) throw new Error('could not read from the vault what landed since you settled')
  return earlier.paths.filter(path => !landed.includes(path))
}

/** Saves the settled files, or a note of the settling when they were saved already. */
async function saveSettled(
  root: string,
  newest: string,
  settled: string[],
  earlier: SettleFirstRecord | null,
): Promise<void> {
  const saved = await holdingCopy(root, async () => {
    const unsaved = await unsavedChanges(root)
    const changed = unsavedPlaces(unsaved.filter(file => unsavedPlaces([file]).some(path => settled.includes(path))))
    const what = settled.length === 1 ? settled[0] : `${settled.length} files`
    const save = await commitVersion(root, `settled ${what} before pushing`, {
      offline: true,
      paths: changed.length > 0 ? changed : [writeNote(root, newest, settled)],
      metadata: { 'velloran.settled': JSON.stringify({ against: newest, paths: settled }) },
    })
    if (!save.ok) throw new Error(`could not save the settled files: ${save.out.trim().slice(0, 300)}`)
    if (earlier) endSettleFirst(root, earlier)
    return save
  })
  if (!saved) throw new Error(`${basename(root)} is still working, try again in a moment`)
}

function writeNote(root: string, against: string, paths: string[]): string {
  const note = `.velloran/settled/${machineId()}.json`
  const file = insideCopy(root, note)
  mkdirSync(dirname(file), { recursive: true })
  replaceFile(file, `${JSON.stringify({ against, paths, at: new Date().toISOString() }, null, 2)}\n`)
  return note
}
