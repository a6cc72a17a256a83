import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { vaultGet } from '../../src/vault/cloud/vault-requests.ts'
import { readSuperposed } from '../../src/vault/copy/clashes/beside/superposition-record.ts'
import type { SaveResult } from '../../src/vault/copy/saves/asked-saves.ts'
import type { PushOutcome } from '../../src/vault/copy/transfer/push-failure.ts'
import { repoIdAt } from '../../src/vault/engine/vault-paths.ts'
import { readPositionNow } from '../../src/vault/history/position.ts'
import { neverSharedTest } from '../../src/vault/never-share/is-never-shared.ts'
import { projectStatus } from '../../src/vault/read-verbs.ts'
import type { SharedCopy } from '../support/shared-project.ts'
import { branchTips, everyFile, isSecret, linesApart, readingOnce, savesBehind, type World } from './world.ts'

/** A line of this person's that is neither in their folder nor in a save. Newly saved lines are noted. */
export async function lostLine({ written, sent }: World, copy: SharedCopy): Promise<string | undefined> {
  const unsaved = [...written.values()].filter(one => one.by === copy && !one.saved)
  if (unsaved.length === 0) return undefined
  const onDisk = everyFile(copy)
  const here = (await readPositionNow(copy.root))?.revision
  const texts = readingOnce(copy)
  const apart = linesApart(copy)
  const isNeverShared = neverSharedTest(copy.root)
  for (const one of unsaved) {
    const holders = [...onDisk].filter(([, lines]) => lines.includes(one.line)).map(([path]) => path)
    // What was written while a save was made may be in that save and, with another version shown, nowhere else.
    // A rule for one place says nothing of where the file was moved.
    if (one.isOwn && !holders.includes(one.path) && holders.some(path => !isNeverShared(path, false))) delete one.isOwn
    const places = [...new Set([...holders, one.path, ...(one.lay ?? [])])]
    one.lay = holders
    const saves = here ? places.map(path => ({ save: here, path })) : []
    for (const { save, path } of holders.length > 0 ? saves : [...saves, ...sent])
      if ((await texts(path, save)).includes(one.line)) one.saved = { save, path }
    // One operation may save what was there, and then what replaces it, or go to another branch.
    if (here && holders.length === 0 && !one.saved) {
      const tips = [...(await branchTips(copy.root)).values()].flat()
      for (const save of [...tips, ...[...(await savesBehind(copy.root, [here]))].slice(1, 20)])
        for (const path of places) if ((await texts(path, save)).includes(one.line)) one.saved = { save, path }
    }
    if (one.saved && (one.isOwn || isSecret(one.path)))
      return `${one.line}" of the never-shared "${one.path}" is in a save, and`
    if (holders.length === 0 && !one.saved && !apart.has(one.line)) return `${one.line}" of "${one.path}`
  }
  return undefined
}

/**
 * Every saved line can be read from its save by everybody, and that save is in the history of a branch. What only a
 * deleted branch held is still with whoever wrote it.
 */
export async function readEverySave({ copies, written, dropped }: World): Promise<void> {
  for (const copy of copies)
    await copy.does(async root => {
      const history = await savesBehind(root, [...(await branchTips(root)).values()].flat())
      const texts = readingOnce(copy)
      for (const { line, by, saved, isErased } of written.values()) {
        if (!saved || isErased) continue
        const { save, path } = saved
        const isHeld = history.has(save)
        if (!isHeld && dropped.has(save) && by !== copy) continue
        const what = `"${line}", saved in ${path} of ${save}`
        if (!isHeld && !dropped.has(save)) throw new Error(`${copy.name} finds no branch that holds ${what}`)
        if (!(await texts(path, save)).includes(line)) throw new Error(`${copy.name} cannot read ${what}`)
      }
    })
}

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

/** Where something of the person's was set aside that nobody told them of. A command that was killed tells nothing. */
export function asideUntold(root: string, before: ReadonlySet<string>, said: unknown): string | undefined {
  const told = JSON.stringify(said) ?? ''
  return told.includes('"killed"') ? undefined : asideRuns(root).find(run => !before.has(run) && !told.includes(run))
}

export function asideRuns(root: string): string[] {
  const folder = join(root, '.quarn', 'velloran-set-aside')
  return existsSync(folder) ? readdirSync(folder) : []
}

/** What a save or a push told as done although it is not. */
export async function toldWrongly(root: string, deed: string, said: unknown): Promise<string | undefined> {
  if (deed === 'save') return unsavedAfter(root, said as SaveResult)
  if (deed === 'push') return unsentAfter(root, said as PushOutcome)
  return undefined
}

async function unsavedAfter(root: string, save: SaveResult): Promise<string | undefined> {
  // A staging list says what a save takes.
  if (!save.ok || save.staged !== undefined) return undefined
  const status = await projectStatus(root)
  if (!status.ok) return `a save, and then: ${status.error}`
  // Which version of an open clash lies at its path is no change to save.
  const told = [...(save.heldOut ?? []), ...(save.unsavable ?? [])].map(({ path }) => path)
  const known = new Set([...told, ...Object.keys(readSuperposed(root).paths)].map(path => path.toLowerCase()))
  // Those with a "~" lie beside it until it is settled.
  const left = status.files.filter(({ rel }) => !rel.includes('~') && !known.has(rel.toLowerCase()))
  return left.length > 0 ? `a save of everything without ${left.map(({ rel }) => rel).join(', ')}` : undefined
}

async function unsentAfter(root: string, push: PushOutcome): Promise<string | undefined> {
  if (!push.ok || push.accepted) return undefined
  const here = await readPositionNow(root)
  const { text } = await vaultGet(repoIdAt(root)!, 'branches')
  const branches = JSON.parse(text).branches as { name: string; latest: string }[]
  const sent = await savesBehind(root, [branches.find(({ name }) => name === here?.branchName)?.latest])
  return sent.has(here!.tip) ? undefined : `a push of ${here?.tip}, which the vault lacks`
}
