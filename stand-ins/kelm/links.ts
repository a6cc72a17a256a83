import { isErased } from '../store/erased.ts'
import { missingPieces, takeRecords } from '../store/exchange.ts'
import { compareLists, EMPTY_LIST, type FileEntry, fileAt, filesBelow, folderAt } from '../store/file-lists.ts'
import type { Learnt } from '../store/frames.ts'
import { type Link, needSave, saveByNumber } from '../store/saves.ts'
import { contentRules, inView, isInView, viewRules, viewText } from './content-rules.ts'
import type { Copy } from './copy.ts'
import { hashOnDisk } from './disk/disk-files.ts'
import { replaceFiles } from './disk/replace-files.ts'
import { scanFilled } from './disk/scan.ts'
import { type Filled, filledLinks, keepFilled, listOf } from './filled-links.ts'
import { Failure } from './output/failure.ts'
import { planChanges, stopAtEdits } from './plan-move.ts'
import { linksNow, positionOf, workingFiles } from './position.ts'
import { isOnline, type Run } from './run.ts'
import { answerIn, bringPieces, OutOfReach, onlyAnswer, withVault } from './vault/vault.ts'
import { askVault, type Connection, VaultRefused } from './vault/vault-client.ts'
import { changing } from './with-copy.ts'

/** The linked project has nothing there any more that could fill the folder. */
class NothingThere extends Failure {}

/**
 * Brings every link's folder up to what its project holds, and empties those whose link is gone. Answers whether any
 * file moved.
 */
export async function fillLinks(run: Run, copy: Copy): Promise<boolean> {
  const links = linksNow(copy)
  const before = JSON.stringify(filledLinks(copy))
  for (const [path, filled] of Object.entries(filledLinks(copy))) {
    const link = links.find(one => one.path === path)
    if (!link && !filled.away) await emptyLink(run, copy, path)
    if (link && filled.away) await fillAgain(run, copy, link, filled)
  }
  if (links.length > 0 && isOnline(run)) await fillAll(run, copy, links)
  return JSON.stringify(filledLinks(copy)) !== before
}

async function fillAll(run: Run, copy: Copy, links: Link[]): Promise<void> {
  try {
    await withVault(run, copy, async vault => {
      for (const link of links) {
        try {
          if (!(await fillLink(run, copy, vault, link)))
            run.out.line(`${link.path} is locked: no access to its project`)
        } catch (error) {
          // Its owner may have renamed the folder: that must not keep this project from anybody.
          if (!(error instanceof NothingThere)) throw error
          run.out.line(`${link.path} stays as it is: ${error.message}`)
        }
      }
    })
  } catch (error) {
    if (!(error instanceof OutOfReach)) throw error
    // The copy itself has moved by now; the next sync fills them.
    run.out.line('the folders of linked projects stay as they are until the vault answers')
  }
}

type Filling = {
  /** Also with files that the folder had before and lost. */
  afresh?: boolean
  /** Stops at files that lie in the way of a first filling; otherwise they stay, and the linked project's do not come. */
  stops?: boolean
}

/** Fills one folder. Answers false when the run's token does not open the linked project. */
export async function fillLink(
  run: Run,
  copy: Copy,
  vault: Connection,
  link: Link,
  { afresh, stops }: Filling = {},
): Promise<boolean> {
  const { store } = copy
  const known = afresh ? undefined : filledLinks(copy)[link.path]
  const save = await linkedSave(copy, vault, link, known?.save)
  if (save === undefined) {
    // Tokens open the linked projects that the vault knows of: they tell nothing of a link that was not sent yet.
    if (!isSent(copy, link)) return known?.save !== undefined
    await changing(run, copy, () =>
      keepFilled(copy, link.path, { ...known, project: link.project, source: link.source, locked: true }),
    )
    return false
  }
  const before = listOf(copy, known)
  const after = folderAt(store, needSave(store, save).files, link.source)?.list
  // Callers take "not found" for a project that the person may not open.
  if (after === undefined) throw new NothingThere(`the linked project has no folder ${link.source}`)
  const changes = () => {
    const found = [...changesIn(copy, link.path, before, after, known)]
    return known?.save ? withDeleted(copy, link.path, before, after, found) : found
  }
  const hashes = changes().flatMap(change => change.after?.hash ?? [])
  await bringPieces(run, copy, vault, hashes, link.project)
  await changing(run, copy, () => {
    const view = viewText(copy)
    const plan = planChanges(copy, changes())
    if (stops && !known?.save) stopAtEdits(plan.edited)
    const { project, source, pin } = link
    const narrowed = known?.save && known.view !== view ? [known.save] : []
    const left = [...new Set([...(known?.left ?? []), ...narrowed])]
    const filled = { project, source, ...(pin && { pin }), save, ...(view && { view, left }) }
    replaceFiles(copy, plan.files, () => keepFilled(copy, link.path, filled))
  })
  return true
}

/** Brings back what left the folder with the link, without the vault: the next sync brings what is new. */
async function fillAgain(run: Run, copy: Copy, link: Link, { away: _, ...filled }: Filled): Promise<void> {
  const isSame = filled.project === link.project && filled.source === link.source && filled.pin === link.pin
  if (!isSame || filled.locked) return
  const changes = [...changesIn(copy, link.path, EMPTY_LIST, listOf(copy, filled), filled)]
  const hashes = changes.flatMap(({ after }) => after?.hash ?? [])
  if (missingPieces(copy.store, hashes).length > 0) return
  await changing(run, copy, () => {
    replaceFiles(copy, planChanges(copy, changes).files, () => keepFilled(copy, link.path, filled))
  })
}

type Change = { path: string; before: FileEntry | undefined; after: FileEntry | undefined }

/** What is to change in a link's folder: what the project changed there, and what has come into view since. */
function* changesIn(copy: Copy, folder: string, before: string, after: string, known?: Filled): Generator<Change> {
  const rules = contentRules(copy)
  const view = (known?.save && known.view) || ''
  const shown = view === viewText(copy) ? rules.view : viewRules(view)
  const comes = (path: string, file?: FileEntry) => inView(rules, path) && !(file && isErased(copy.store, file.hash))
  for (const change of compareLists(copy.store, before, after, `${folder}/`))
    if (comes(change.path, change.after) && isInView(shown, change.path)) yield change
  if (shown === rules.view) return
  for (const change of fromOutside(copy, folder, after, known))
    if (comes(change.path, change.after) && !isInView(shown, change.path)) yield change
}

/** No save of either project takes note of what somebody deletes there: it comes back. */
function withDeleted(copy: Copy, folder: string, before: string, after: string, changes: Change[]): Change[] {
  const deleted = new Map<string, Change>()
  for (const { path, after: here } of scanFilled(copy, contentRules(copy), folder, before).changes) {
    const file = here ? undefined : fileAt(copy.store, after, path.slice(folder.length + 1))
    if (file && !isErased(copy.store, file.hash)) deleted.set(path, { path, before: undefined, after: file })
  }
  return [...changes.filter(({ path }) => !deleted.has(path)), ...deleted.values()]
}

/** From what a narrower view left on disk, which gives way unless somebody has changed it, to what is to lie there. */
function* fromOutside(copy: Copy, folder: string, after: string, known?: Filled): Generator<Change> {
  const { store } = copy
  const lists = (known?.left ?? []).map(save => listOf(copy, { ...known!, save }))
  const files = new Map<string, FileEntry | undefined>()
  for (const list of lists) for (const [path] of filesBelow(store, list, '')) files.set(path, undefined)
  for (const [path, file] of filesBelow(store, after, '')) files.set(path, file)
  for (const [name, file] of files) {
    const path = `${folder}/${name}`
    const here = lists.length > 0 ? hashOnDisk(copy, path) : undefined
    const left = here && lists.map(list => fileAt(store, list, name)).find(one => one?.hash === here)
    if (left || file) yield { path, before: left || undefined, after: file }
  }
}

function isSent(copy: Copy, { path, project }: Link): boolean {
  const { remote } = positionOf(copy).branch
  const sent = remote === undefined ? [] : needSave(copy.store, remote).links
  return sent.some(link => link.path === path && link.project === project)
}

/** The folders whose project the run's token does not open now; without the vault, those that the last sync found locked. */
export async function lockedLinks(run: Run, copy: Copy): Promise<Set<string>> {
  const links = linksNow(copy)
  const known = filledLinks(copy)
  const locked = new Set(links.flatMap(({ path }) => (known[path]?.locked ? [path] : [])))
  const sent = links.filter(link => isSent(copy, link))
  if (sent.length === 0 || !isOnline(run)) return locked
  try {
    await withVault(run, copy, async vault => {
      for (const { path, project } of sent) {
        if (await isOpen(vault, project)) locked.delete(path)
        else locked.add(path)
      }
    })
  } catch (error) {
    if (!(error instanceof OutOfReach)) throw error
  }
  return locked
}

async function isOpen(vault: Connection, project: string): Promise<boolean> {
  try {
    await onlyAnswer(askVault(vault, 'learn', { repository: project }))
    return true
  } catch (error) {
    if (isClosed(error)) return false
    throw error
  }
}

function isClosed(error: unknown): boolean {
  return error instanceof VaultRefused && ['no_access', 'unknown', 'deleted', 'taken_down'].includes(error.why.kind)
}

/** The save that a link brings, in case of a pin the one that a person named; none of a project that is closed to the run. */
export async function linkedSave(
  copy: Copy,
  vault: Connection,
  link: Link,
  known?: string,
): Promise<string | undefined> {
  const number = /^\d{1,15}$/.test(link.pin ?? '') ? Number(link.pin) : undefined
  const byId = link.pin !== undefined && number === undefined
  const wanted = byId ? { saves: [link.pin!] } : { branches: [link.branch] }
  try {
    const answers = askVault(vault, 'learn', { repository: link.project, ...wanted, have: known ? [known] : [] })
    const learnt = answerIn<Learnt>(await answers.next())
    await takeRecords(copy.store, answers)
    const newest = learnt.branches.find(one => one.name === link.branch)?.latest
    const numbered = number === undefined ? newest : saveByNumber(copy.store, newest, number)?.id
    const found = byId ? learnt.saves[0] : numbered
    if (found === undefined)
      throw new NothingThere(`the linked project has no ${link.pin ? `save ${link.pin}` : 'saves'}`)
    return found
  } catch (error) {
    if (isClosed(error)) return undefined
    throw error
  }
}

/** The files that a link brought leave the disk. Those that were changed since stay, and those that the project has there itself now. */
export async function emptyLink(run: Run, copy: Copy, path: string): Promise<void> {
  await changing(run, copy, () => {
    const filled = filledLinks(copy)[path]
    const brought = compareLists(copy.store, listOf(copy, filled), EMPTY_LIST, `${path}/`)
    const own = workingFiles(copy)
    const changes = [...brought].filter(change => !fileAt(copy.store, own, change.path))
    replaceFiles(copy, planChanges(copy, changes).files, () =>
      keepFilled(copy, path, filled?.save ? { ...filled, away: true } : undefined),
    )
  })
}
