import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { textOf } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { noteInHand } from '../../base/process-notes.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { shellWord } from '../../base/shell-word.ts'
import { firstFew } from '../../base/texts.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { dayOf, SIGNED_OUT, SIGNED_OUT_WORDS } from '../cloud/no-cloud-words.ts'
import { keptOrigins } from '../cloud/origins.ts'
import { floorRefusal } from '../cloud/update-required.ts'
import { checkSignIn, clearVaultJwt } from '../cloud/vault-tokens.ts'
import { liftSwaps } from '../copy/clashes/beside/lift-swaps.ts'
import { howItStands } from '../copy/standing/how-it-stands.ts'
import { unsettledWords } from '../copy/standing/settled.ts'
import { createRepository } from '../engine/create-repository.ts'
import { fullDriveRefusal } from '../engine/free-space.ts'
import { DOT, repoIdAt } from '../engine/vault-paths.ts'
import { moveHistory, placeInArchive } from '../folders/archive-history.ts'
import { holdingFolder, TAKEN } from '../folders/folder-for-copy.ts'
import { hasOwnFiles, rootReachable } from '../folders/folder-refusal.ts'
import { renewProjectCaches } from '../folders/forget-caches.ts'
import { writeManifest } from '../folders/rename-project.ts'
import { deleteFolder } from '../folders/whole-folders.ts'
import { viewRulesOf } from '../history/view-rules-file.ts'
import { keepSecretsOut, keepsSecretsOut } from '../never-share/nothing-preset.ts'
import { forgetAddress, recordAddress, repositoriesHere, slugFor } from '../projects/cloud-address.ts'
import { addProjectLink, linksListed } from '../projects/project-links.ts'
import { freeNameIn } from '../projects/project-names.ts'
import type { PublishIntent } from '../projects/project-record.ts'
import {
  changeProject,
  loadProjects,
  type ProjectRecord,
  type ProjectsFile,
  type ProjectsSaved,
  projectOf,
  projectsNow,
  saveProjects,
} from '../projects/projects-file.ts'
import { forgetRepoIdMemo } from '../projects/repo-id.ts'
import { IN_HAND } from '../rules/own-folders.ts'
import { BUSY, CYCLE_BUSY, CYCLE_LOCKED, dropMovedLocks, inTurn, underSaveLock } from '../turns/holding-copy.ts'
import { noteOutside, notesLeft, notesOutside, tellNext } from '../turns/left-behind.ts'
import { sendingAlone } from '../turns/sending.ts'
import { stopWatcher } from '../watching/folder-watch.ts'
import { isWatched } from '../watching/watch-tree.ts'
import { watchAgain } from './disconnect.ts'
import { type Hosted, publishToHosted } from './publish.ts'

const LOCK_MS = 15_000

/** What the record tells of the cloud copy that is left behind. */
const OF_OLD_COPY = [
  ...([
    'vaultAt',
    'hostedUrl',
    'hostedAt',
    'remoteGoneAt',
    'unpushedAt',
    'unsentBranches',
    'pendingVerdict',
    'repoId',
    'rung',
  ] as const),
  ...(['cloudDeletedAt', 'cloudDeletedUntil', 'cloudDeletedLink', 'slugFromLink', 'region'] as const),
]

const OF_NAME = ['name', 'copyLabel', 'lastCloudName'] as const

type Before = {
  previousId: string | null
  archivedHistory: string | null
  /** The subprojects that this person can't open, and so can't link to the new history. */
  notLinked?: string[]
}

type Republished = ((Hosted & { ok: true }) & Before) | (Refused & Partial<Before>)

/** Sets a project's history aside and publishes its files as a new cloud copy. */
export async function republishFresh(
  given: string,
  { fresh = false, ...intent }: PublishIntent & { fresh?: boolean } = {},
): Promise<Republished> {
  const record = projectOf(projectsNow(), given)
  if (!record) return { ok: false, error: 'project not found' }
  const root = record.path
  // One that was cut short has set the history aside already, and goes on from there.
  if (!rootReachable(root) && !hasOwnFiles(root)) {
    return { ok: false, error: "this project's folder is not reachable right now" }
  }
  const restorable = fresh ? null : restorableWords(record)
  if (restorable) return { ok: false, code: 'restorable', error: restorable }
  // The history is not set aside for a publish that cannot begin.
  const hasHistory = existsSync(join(root, DOT))
  const notReady = hasHistory ? ((fresh ? null : await partialRefusal(root)) ?? (await notReadyWords(root))) : null
  if (notReady) return notReady
  const watched = isWatched(root)
  try {
    // Another one meanwhile would set the new history aside, too.
    const done = await holdingFolder(root, () => publishAnew(record, hasHistory, intent))
    return done === TAKEN ? refused(BUSY) : done
  } finally {
    watchAgain(root, watched)
  }
}

async function publishAnew(record: ProjectRecord, hasHistory: boolean, intent: PublishIntent): Promise<Republished> {
  const begin = () => inTurn(record.path, () => beginAnew(record, hasHistory), 0)
  const begun = (await sendingAlone(record.path, async () => ({ answer: await begin() }), LOCK_MS))?.answer
  if (!begun || begun === CYCLE_BUSY) return refused(BUSY)
  if ('error' in begun) return begun
  const note = noteInHand(record.path, IN_HAND, BEGUN, begun.archivedHistory)
  try {
    return { ...(await publishToHosted(record.path, intent)), ...begun }
  } finally {
    note.end()
  }
}

const BEGUN = 'new-history'

/** Tells where the earlier history is of a project whose new one somebody was killed over. */
export function tellEarlierHistory(root: string): void {
  for (const { what, end } of notesLeft(root, BEGUN)) {
    const place = textOf(what)
    const earlier = place && existsSync(place) ? `; its history so far is in ${place}` : ''
    tellNext(root, `publishing it anew was cut short: \`quarn push\` goes on with it${earlier}`)
    end()
  }
}

/** Gives the project a new history in place of the one it has, with the same subprojects. */
async function beginAnew(record: ProjectRecord, hasHistory: boolean): Promise<Before | (Refused & Partial<Before>)> {
  const root = record.path
  stopWatcher(root)
  const noted = hasHistory ? await noteLinks(record) : { locked: [] }
  if ('error' in noted) return noted
  const slug = projectsNow().slugs?.[repoIdAt(root) ?? '']
  const previousId = repoIdAt(root) ?? record.repoId ?? null
  const archivedHistory = existsSync(join(root, DOT)) ? placeInArchive(root) : null
  const before: Before = { previousId, archivedHistory }
  const secretsStay = keepsSecretsOut(root)
  const note = noteOutside(MOVED_AWAY, { root, record, before, slug } satisfies MovedAway)
  try {
    const left = await underSaveLock(root, () => leaveOldCopy(record, before), LOCK_MS)
    const refusal = left === CYCLE_LOCKED ? refused(BUSY) : left
    if (refusal) return refusal
    const made = await newHistory(root)
    if (secretsStay) keepSecretsOut(root)
    const unmade = made.ok ? await linkAgain(root) : made
    if (unmade) return await comeBack(record, before, slug, unmade)
    return noted.locked.length > 0 ? { ...before, notLinked: noted.locked } : before
  } finally {
    // Where it could not come back whole either, as on a full disk, whoever comes next brings the rest.
    const isOldAgain = repoIdAt(root) === previousId
    const isWhole = !isOldAgain || projectOf(projectsNow(), root)?.vaultAt === record.vaultAt
    if (existsSync(join(root, DOT)) && isWhole) note.end()
    else note.leave()
  }
}

const MOVED_AWAY = 'history'

type MovedAway = { root: string; record: ProjectRecord; before: Before; slug: string | undefined }

/** Gives a project its history back where somebody was killed over who was about to begin a new one. */
export async function putBackHistory(root: string): Promise<void> {
  for (const { what, isLeft, end } of notesOutside(root, MOVED_AWAY)) {
    if (!isLeft) continue
    const { record, before, slug } = what as MovedAway
    const { previousId, archivedHistory } = before
    // On the way to another disk it lies in both places, and the one there may not be whole.
    const isHere = existsSync(join(root, DOT)) && (previousId === null || repoIdAt(root) === previousId)
    const isAway = !isHere && archivedHistory !== null && existsSync(archivedHistory)
    if (isAway) await comeBack(record, before, slug, refused(''))
    if (isAway) tellNext(root, 'publishing it anew was cut short: the project has its history again')
    if ((!isHere && !isAway) || recordOldCopy(record, before, slug).ok) end()
  }
}

function restorableWords({ name, cloudDeletedAt, cloudDeletedUntil }: ProjectRecord): string | null {
  if (!cloudDeletedAt || cloudDeletedUntil === undefined || cloudDeletedUntil <= Date.now()) return null
  return `this project can still come back with its history: \`quarn restore ${shellWord(name)}\` (until ${dayOf(cloudDeletedUntil)}). Add --fresh to start a new history instead.`
}

/** The new project begins with what lies in the folder: for everybody who takes it, that would be all there is. */
async function partialRefusal(root: string): Promise<Refused | null> {
  const { mode, paths } = viewRulesOf(root)
  if (mode === 'whole') {
    const { unsent } = await howItStands(root, 'unsent')
    if (unsent.length === 0) return null
    const names = firstFew(unsent.map(({ name }) => name))
    const error = `what was saved on ${names} was never sent, and would stay behind in the history so far: bring what you need of it into this folder first. Add --fresh to leave it there.`
    return { ok: false, code: 'partial', error }
  }
  const names = firstFew(paths)
  const lacks = mode === 'exclude' ? `leaves out ${names}` : paths.length > 0 ? `has only ${names}` : 'has no files'
  const error = `this copy ${lacks}, and the new project would be no more than that: get all of it first (\`quarn sparse-checkout --mode whole\`). Add --fresh to begin with what is here.`
  return { ok: false, code: 'partial', error }
}

/** Why nothing can be published now, as far as the drive and the cloud say so beforehand. */
async function notReadyWords(root: string): Promise<Refused | null> {
  const unsettled = await unsettledWords(root)
  if (unsettled) return { ok: false, error: `${unsettled}, then publish it anew` }
  const full = await fullDriveRefusal(root)
  if (full) return { ok: false, error: full }
  if (currentShareCredential() === '') return { ok: false, error: 'sign in first' }
  const signedIn = await checkSignIn()
  if (signedIn === false) return { ok: false, code: SIGNED_OUT, error: SIGNED_OUT_WORDS }
  const tooOld = await floorRefusal()
  if (tooOld || signedIn) return tooOld
  return { ok: false, error: 'the cloud cannot be reached right now: nothing was changed' }
}

/**
 * Notes the project's subprojects, which its new history must have before its first save. Answers the folders of locked
 * ones: those are empty, and nobody can link a project that they may not open.
 */
async function noteLinks({ path: root, linksToPutBack }: ProjectRecord): Promise<{ locked: string[] } | Refused> {
  const of = repoIdAt(root) ?? ''
  // One that was cut short has noted them already, and what it began has none.
  if (linksToPutBack && linksToPutBack.of !== of) return { locked: [] }
  const listed = await linksListed(root)
  if (!listed.ok)
    return { ok: false, error: `its subprojects could not be listed, so nothing was changed: ${listed.error}` }
  const links = listed.links.filter(link => !link.locked)
  const unkept = keptOr(root, record => {
    if (links.length === 0) delete record.linksToPutBack
    else
      record.linksToPutBack = {
        of,
        links: links.map(({ path, project, source, pin }) => ({ path, project, source, pin })),
      }
  })
  return unkept ?? { locked: listed.links.filter(link => link.locked).map(link => link.path) }
}

function keptOr(root: string, change: (record: ProjectRecord) => void): Refused | null {
  const kept = changeProject(root, change)
  return kept.ok ? null : kept
}

/** Links the subprojects again; answers what kept one out. */
async function linkAgain(root: string): Promise<Refused | null> {
  for (const { path, project, source, pin } of projectOf(projectsNow(), root)?.linksToPutBack?.links ?? []) {
    const linked = await addProjectLink(root, path, project, source, pin || undefined)
    if (linked.ok) continue
    const isChanged = 'code' in linked && linked.code === 'files_in_the_way'
    const why = isChanged ? 'files in it differ from those of that project, so move them out of it first' : linked.error
    return { ok: false, error: `the subproject ${path} could not be linked again: ${why}` }
  }
  return keptOr(root, record => {
    delete record.linksToPutBack
  })
}

/** Gives the project its old history and its old cloud copy back. */
async function comeBack(
  record: ProjectRecord,
  before: Before,
  slug: string | undefined,
  refusal: Refused,
): Promise<Refused> {
  const history = join(record.path, DOT)
  await deleteFolder(history)
  if (!before.archivedHistory) return refusal
  await moveHistory(before.archivedHistory, history)
  const recorded = recordOldCopy(record, before, slug)
  const how = recorded.ok
    ? 'the project is as it was'
    : `its history is back, its place in the cloud is not yet: ${recorded.error}`
  return { ...refusal, error: `${refusal.error}; ${how}` }
}

function recordOldCopy(
  { path: root, linksToPutBack: _, ...old }: ProjectRecord,
  { previousId }: Before,
  slug: string | undefined,
): ProjectsSaved {
  const file = loadProjects()
  const record = projectOf(file, root)
  if (record) {
    delete record.linksToPutBack
    Object.assign(record, Object.fromEntries([...OF_OLD_COPY, ...OF_NAME].map(field => [field, old[field]])))
  }
  forgetRepoIdMemo(root)
  const saved = previousId && slug ? recordAddress(file, previousId, slug) : saveProjects(file)
  if (saved.ok && record && old.copyLabel !== undefined) writeManifest(record)
  renewProjectCaches(root)
  return saved
}

/** Moves the history out of the project's folder and forgets the cloud copy that it belongs to. Answers why it could not. */
async function leaveOldCopy(
  { path: root, name }: ProjectRecord,
  { previousId, archivedHistory }: Before,
): Promise<Refused | null> {
  const history = join(root, DOT)
  // Another version shown at a path would take the place of the kept one, which only the old history has.
  await liftSwaps(root)
  try {
    if (archivedHistory) {
      await moveHistory(history, archivedHistory)
      dropMovedLocks(archivedHistory)
    }
    const forgotten = forgetCloudCopy(root, previousId)
    if (forgotten.ok) return null
    if (archivedHistory) await moveHistory(archivedHistory, history)
    return forgotten
  } catch (error) {
    return { ok: false, error: `the history of ${name} could not be set aside: ${(error as Error).message}` }
  }
}

function forgetCloudCopy(root: string, previousId: string | null): ProjectsSaved {
  const file = loadProjects()
  const record = projectOf(file, root)
  if (record) for (const field of OF_OLD_COPY) delete record[field]
  const wasFurther = record?.copyLabel !== undefined
  if (wasFurther) giveOwnName(file, record)
  forgetRepoIdMemo(root)
  // Another copy here may still belong to it.
  if (previousId && !repositoriesHere(file).has(previousId)) forgetAddress(file, previousId)
  const saved = saveProjects(file)
  if (!saved.ok) return saved
  if (wasFurther) writeManifest(record)
  renewProjectCaches(root)
  clearVaultJwt()
  return saved
}

/** One of several copies was called after the others, and what it shared with them. Now it is a project like any other. */
function giveOwnName(file: ProjectsFile, record: ProjectRecord): void {
  const isCalledAsCopy = record.name.endsWith(` (${record.copyLabel})`)
  const projects = file.projects.filter(other => other !== record)
  if (isCalledAsCopy) record.name = freeNameIn({ ...file, projects }, plainLine(basename(record.path)), record.path)
  delete record.copyLabel
  delete record.lastCloudName
}

async function newHistory(root: string): Promise<{ ok: true } | Refused> {
  const error = await createRepository(root, `${keptOrigins().vault}/${slugFor(root)}`)
  return error === undefined ? { ok: true } : { ok: false, error }
}
