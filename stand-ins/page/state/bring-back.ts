import { computed, effect } from '@preact/signals'
import { type Save, velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { nameOf, onDisk } from '../paths.ts'
import { authorsOf, listed } from '../people-names.ts'
import { actionHere } from './button-action.ts'
import { changed, clashes, leftOut, mergeWaits, older, refreshChanges, stoodOn } from './changes.ts'
import { areInVersions } from './clash.ts'
import { isAlone } from './file-versions.ts'
import { incoming } from './get-and-send.ts'
import { asideTold } from './just-done.ts'
import { project } from './place.ts'
import { current, take, tellOf } from './projects.ts'
import { sure } from './question.ts'
import { refreshTime, saveCalled, toNow } from './time-line.ts'

/** Brings a file back as a save has it; `was` names that one: "in save 3". */
export const bringBack = actionHere(async (path: string, save: string, was: string) => {
  const root = project.peek()!
  const first = inTwoVersions(path) ?? (await getFirst(root, path))
  if (first) return first
  const isEdited = changed.peek()?.some(({ rel, change }) => rel === path && change !== 'D')
  const answer = await velloran.vaultRestoreFile(root, path, save)
  const had = asideTold(answer) || (isEdited && 'What you had is saved, too.')
  const opened = ('droppedNeverShare' in answer && answer.droppedNeverShare) || []
  const again = opened.length > 0 && `Saves take these in again: ${listed(opened)}.`
  if (answer.ok) await isBack(root, `${nameOf(path)} came back as it was ${was}.`, had, again)
  return answer
}, mayComeBack)

async function mayComeBack(path: string, save: string): Promise<boolean> {
  if (inTwoVersions(path)) return true
  // One that was deleted since is as it was then, which makes no save.
  const isDeleted = changed.peek()?.some(({ rel, change }) => rel === path && change === 'D')
  const left = leftOut.peek().has(path) ? 1 : 0
  return (isDeleted && save === stoodOn.peek()?.signature) || mayBeSent(nameOf(path), left)
}

/** Brings the files of a folder back that were deleted since the last save. */
export const bringFolderBack = actionHere(async (folder: string, files: string[]) => {
  const [root, save] = [project.peek()!, stoodOn.peek()!.signature]
  // While some of it is left, they come one by one.
  const isGone = folder !== '' && !(await velloran.statFile(onDisk(root, folder)))
  for (const path of isGone ? [folder] : files) {
    const answer = await velloran.vaultRestoreFile(root, path, save)
    if (!answer.ok) return answer
  }
  await isBack(root, `${count(files.length, 'file')} came back.`)
  return undefined
})

/** Brings the whole project back as a save has it. */
export const bringAllBack = actionHere(async (save: Save) => {
  const root = project.peek()!
  const chooseFirst = inTwoVersions()
  if (chooseFirst) return chooseFirst
  // What is not saved yet would stay as it is, and be in no save.
  const words = `Before ${saveCalled(save)} came back`
  const { saved } = await velloran.vaultSaveNow(root, words, { all: true, yes: true })
  if (!saved.ok) return saved
  const first = await getFirst(root)
  if (first) return first
  const answer = await velloran.vaultRestoreAsSave(root, save.signature)
  if (!('saved' in answer) || !(answer.ok || answer.saved)) return answer
  await isBack(root, backTold(answer, saveCalled(save)))
  return undefined
}, mayAllComeBack)

/** The choices that something may wait for which is to come back. */
const toChoose = computed(() => `${mergeWaits.value} ${clashes.value.map(({ path }) => path).join()}`)
effect(() => {
  void toChoose.value
  bringBack.forget()
  bringAllBack.forget()
})

async function mayAllComeBack(): Promise<boolean> {
  if (inTwoVersions()) return true
  const news = incoming.peek()
  const theirs = news.length > 0 ? ` What ${authorsOf(news)} sent since you last got something goes back, too.` : ''
  return mayBeSent('everything', leftOut.peek().size, theirs)
}

/** Why nothing comes back yet: what stands there would be neither version. Without a path, of any file. */
function inTwoVersions(path?: string) {
  if (mergeWaits.peek()) return { ok: false, error: 'others changed the same: choose first which version stays' }
  const open = clashes.peek().filter(one => path === undefined || one.path === path)
  if (open.length === 0) return undefined
  const [stays, which] = open.length === 1 ? ['it stays as it is', 'one'] : ['they stay as they are', 'for each']
  return { ok: false, error: `${areInVersions(open.map(one => one.path))}, and ${stays}: choose ${which} first` }
}

/** What others sent would be merged into what comes back, or clash with it: it comes first. Nothing where that went well. */
async function getFirst(root: string, path?: string) {
  const there = current.peek()?.vaultAt ? await velloran.vaultCheckRemote(root, 0).catch(() => undefined) : undefined
  const isNews = there?.ok && there.incoming.length > 0
  if (!isNews && !older.peek()) return undefined
  const { pulled, ...state } = await velloran.vaultSyncNow(root, {})
  take(state)
  await refreshChanges()
  return pulled.ok ? inTwoVersions(path) : pulled
}

type Restored = { files?: string[]; outside?: string[]; erased?: string[]; noRoom?: string[] }

/** What came back of a save, and what stayed as it is. */
function backTold({ files = [], outside = [], erased = [], noRoom = [] }: Restored, save: string): string {
  const left = [
    ...(outside.length > 0 ? [`${count(outside.length, 'file')} not on this computer`] : []),
    ...(erased.length > 0 ? [`${count(erased.length, 'file')} erased from the history`] : []),
    ...(noRoom.length > 0 ? [`${count(noRoom.length, 'file')} whose names this disk can't hold`] : []),
  ]
  if (left.length === 0) return `Everything came back as it was in ${save}.`
  return `${count(files.length, 'file')} came back as in ${save}. Left as now: ${left.join(', ')}.`
}

/**
 * What comes back is sent at once, with all saves before it, and the one that keeps what was there until then. Whoever sends
 * them by hand may not want that yet, nor whoever left files out of their saves.
 */
async function mayBeSent(what: string, left: number, more = ''): Promise<boolean> {
  const { vaultAt, autoPush } = current.peek() ?? {}
  if (!vaultAt || (autoPush && left === 0 && more === '')) return true
  const me = await velloran.vaultMyRung(project.peek()!)
  // Readers send nothing. Without a cloud it all waits here, and whoever left files out of their saves may not want that.
  if (me.ok && me.rung !== 'write') return true
  const isAway = !me.ok || !me.live
  if (isAway && left === 0) return true
  const when = isAway ? 'once the cloud answers' : 'at once'
  const also = left > 0 ? `, and ${count(left, 'file')} that you left out` : ''
  const text = `It is sent to everybody on the project ${when}, with all of yours that still waits here${also}.${more}`
  return sure(`Bring ${what} back?`, text, 'Bring it back')
}

async function isBack(...[root, ...news]: Parameters<typeof tellOf>): Promise<void> {
  tellOf(root, ...news)
  if (root !== project.peek()) return
  isAlone.value = false
  toNow()
  await Promise.all([refreshChanges(), refreshTime()])
}
