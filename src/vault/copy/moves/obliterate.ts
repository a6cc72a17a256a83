import { isAbsolute, join, resolve, sep } from 'node:path'
import { statAt } from '../../../base/files-and-folders.ts'
import { oneAtATime, pathsKey, projectKey } from '../../../base/one-at-a-time.ts'
import { type Refused, refused } from '../../../base/refused.ts'
import { firstFew } from '../../../base/texts.ts'
import { dayOf } from '../../cloud/no-cloud-words.ts'
import { fullDriveRefusal } from '../../engine/free-space.ts'
import { hasDot, NO_REPOSITORY } from '../../engine/vault-paths.ts'
import { unreadHistory } from '../../history/here-else-on-vault.ts'
import { readPosition } from '../../history/position.ts'
import { branchGraph } from '../../history/read-branches.ts'
import { inViewTest } from '../../history/view-rules-file.ts'
import { DOT_IGNORE } from '../../never-share/never-share-list.ts'
import { MANIFEST_FILE } from '../../projects/manifest.ts'
import { projectOf, projectsNow } from '../../projects/projects-file.ts'
import { publishedId } from '../../projects/repo-id.ts'
import { unreachedRefusal } from '../../projects/wait-for-cloud.ts'
import { tellsOfClashes } from '../../rules/own-folders.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { TURN_WAIT_MS } from '../../turns/holding-copy.ts'
import { STILL_SENDING, sendingAlone } from '../../turns/sending.ts'
import { isErasedAt } from '../files/file-at.ts'
import { unsettledWords } from '../standing/settled.ts'
import { pushNow } from '../transfer/push-now.ts'
import { type Obliterated, obliterateHere } from './obliterate-here.ts'
import { obliterateOnVault } from './obliterate-on-vault.ts'
import { type ObliterateReport, obliterateTold, sharedTextWords } from './obliterate-report.ts'

const OURS = new Set([DOT_IGNORE, MANIFEST_FILE])

/** Takes files out of every save of a project, here and on the vault. Throws "sign in first" when that can't be asked. */
export const obliterateFile = oneAtATime(
  'obliterate',
  obliterateFileOnce,
  (folder, paths) => `${projectKey(folder)}|${pathsKey(paths)}`,
)

async function obliterateFileOnce(folder: string, named: readonly string[]): Promise<Obliterated> {
  const root = resolve(folder)
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  const paths = [...new Set(named.map(path => pathInProject(String(path), sep)).filter(path => path !== ''))]
  if (paths.length === 0) return { ok: false, error: 'which file?' }
  const refusal = whyNotThese(root, paths)
  if (refusal) return refusal
  // A text on its way would come to the vault after it was erased there.
  const erased = await sendingAlone(root, () => eraseInBoth(root, paths), TURN_WAIT_MS)
  if (!erased) return refused(STILL_SENDING)
  const { repository, report, here } = erased
  if (!here.ok) return here
  const { told, noPurgerOnly } = obliterateTold(report, paths)
  const ofCopy = repository
    ? [told.warning]
    : [here.stayedPieces ? sharedTextWords() : undefined, heldByDeletedCopy(root)]
  const warning = [...ofCopy, await listedElsewhere(root, paths)].filter(Boolean).join('; ')
  const done = { ...here, ...told, ...(warning && { warning }) }
  if (!repository) return { ...done, pushed: false }
  const push = await pushNow(root)
  if (push.ok) return { ...done, pushed: true, ...(noPurgerOnly ? { code: 'no_purger' } : {}) }
  const error = `obliterated and saved here, but the push failed: ${push.error || push.outcome}; push again`
  return { ...done, ok: false, code: 'push_failed', error }
}

type ErasedInBoth = { here: Obliterated; repository: string | null; report?: ObliterateReport | undefined }

/** Erases the files in the vault, where the project has a copy there, then here. */
async function eraseInBoth(root: string, paths: string[]): Promise<ErasedInBoth> {
  const repository = publishedId(root)
  const refusal = await whyNotNow(root, paths, repository !== null)
  if (refusal) return { repository, here: refusal }
  const vault = repository ? await obliterateOnVault(repository, paths) : { ok: true as const, report: undefined }
  if (!vault.ok) return { repository, here: vault }
  const { report } = vault
  return { repository, report, here: await obliterateHere(root, paths, report) }
}

/** Files that can be erased are named one by one, and lie where a save would delete them. */
function whyNotThese(root: string, paths: string[]): Refused | undefined {
  if (paths.some(path => isAbsolute(path) || path.split('/').includes('..')))
    return refused("name files from the project's root")
  // The engine erases what a folder held from the saves, and would leave its files here for the next one.
  const aFolder = paths.find(path => statAt(join(root, path))?.isDirectory())
  if (aFolder !== undefined) return refused(`${aFolder} is a folder: name its files`)
  // Every copy writes these again, and could send nothing any more.
  const ours = paths.find(path => OURS.has(path) || tellsOfClashes(path))
  if (ours !== undefined)
    return refused(`Velloran keeps ${ours} itself: change what stands in it, and nothing was erased`)
  const isHere = inViewTest(root)
  const outside = paths.find(path => !isHere(path))
  if (outside === undefined) return undefined
  const takeIn = 'take it in first (`quarn sparse-checkout add`), then erase it'
  return refused(`${outside} is outside what this copy takes in, so no save would delete it: ${takeIn}`, 'out_of_view')
}

/** What was begun could not be ended here. */
async function whyNotNow(root: string, paths: string[], isPublished: boolean): Promise<Refused | undefined> {
  const full = await fullDriveRefusal(root)
  if (full) return refused(full)
  // The vault would erase it, and this copy could not follow.
  const unread = await unreadHistory(root)
  if (unread) return refused(unread)
  const unreached = isPublished ? await unreachedRefusal(root) : undefined
  if (unreached) return unreached
  const unsettled = await unsettledWords(root, { paths, needsNewest: true })
  return unsettled ? refused(`${unsettled}, then erase it: nothing was erased`, 'not_settled') : undefined
}

/** The deletion is saved on the copy's own branch alone: tells which others still name one of the files. */
async function listedElsewhere(root: string, paths: string[]): Promise<string | undefined> {
  const here = (await readPosition(root))?.branchName
  const branches: string[] = []
  for (const [name, { latest, remoteLatest }] of await branchGraph(root)) {
    const newest = latest ?? remoteLatest
    if (name === here || !newest) continue
    for (const path of paths)
      if (!branches.includes(name) && (await isErasedAt(root, path, newest))) branches.push(name)
  }
  if (branches.length === 0) return undefined
  const [lists, it] = [branches.length === 1 ? 'lists' : 'list', paths.length === 1 ? 'it' : 'them']
  return `${firstFew(branches)} still ${lists} ${it}, without a text: delete ${it} there, too`
}

/** A deleted cloud copy can't be asked to erase anything, and may come back. */
function heldByDeletedCopy(root: string): string | undefined {
  const until = projectOf(projectsNow(), root)?.cloudDeletedUntil ?? 0
  if (until <= Date.now()) return undefined
  return `the deleted cloud copy still holds it and can come back until ${dayOf(until)}: after \`quarn restore\`, obliterate it again`
}
