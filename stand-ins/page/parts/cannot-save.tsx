import type { ComponentChildren } from 'preact'
import { velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { sentence } from '../reword-refusals.ts'
import { addFolder, getNewCopy } from '../state/add-project.ts'
import { action } from '../state/button-action.ts'
import {
  changed,
  type InNoSave,
  isAllThere,
  isDamaged,
  isHistoryLost,
  mergeWaits,
  older,
  olderHistory,
  refreshChanges,
  unknown,
  unsavable,
} from '../state/changes.ts'
import { checkCloud, get, send } from '../state/get-and-send.ts'
import { tell } from '../state/just-done.ts'
import { FILES_HERE, lookAtSettings, project } from '../state/place.ts'
import { current, isFolderGone, projects, refreshProjects } from '../state/projects.ts'
import { sure } from '../state/question.ts'
import { takeOff } from '../state/remove-project.ts'
import { save } from '../state/saving.ts'
import { refreshTime } from '../state/time-line.ts'
import { Empty, Note, Refusal, Unread } from './notes.tsx'

/** Why the project can't be saved, as Velloran found when it last tried by itself. */
const troubleOf = () => {
  const { status, detail } = current.value ?? {}
  const isPast = isAllThere.value && detail?.startsWith('this save would delete')
  return status === 'error' && !isPast ? detail : undefined
}

export const isInTrouble = (): boolean => unknown.value !== undefined || troubleOf() !== undefined

export function CannotSave() {
  const why = troubleOf()
  if (isFolderGone.value) return <FolderGone />
  if (isHistoryLost.value) {
    return (
      <Lost
        title={`This folder’s history is ${isDamaged.value ? 'damaged' : 'gone'}.`}
        text={
          isDamaged.value
            ? 'The files are as they were. Only their earlier versions can’t be read.'
            : 'If it lies on another drive, connect that. If it was deleted, look for “.quarn” in the trash.'
        }
      >
        <button type="button" disabled={beginAnew.busy.value} onClick={() => beginAnew()}>
          Begin a new one
        </button>
        <Refusal of={beginAnew} />
      </Lost>
    )
  }
  if (unknown.value) return <Unread why={why ?? unknown.value} again={lookAgain} />
  if (!why || save.refused.value) return null
  return (
    <Note icon="warning" bad>
      <span>{sentence(why)}</span>
    </Note>
  )
}

const beginAnew = action(
  async () => {
    const answer = await velloran.vaultAddFolder(project.peek()!)
    await lookAgain()
    return answer
  },
  async () => {
    const { vaultAt, name } = current.peek() ?? {}
    const text =
      'The others stay on the old one. What you send from here is a second project, and none of them gets it.'
    return vaultAt === undefined || sure(`Begin a new history of ${name}?`, text, 'Begin a new one')
  },
)

/** A project that was moved by other means goes on where its folder is added. */
function FolderGone() {
  return (
    <Lost
      title="The folder is gone."
      text={`It was ${project.value}. Connect its drive, or choose where it is now. If it was deleted, it may be in the trash, with its history.`}
    >
      <button type="button" class="main" disabled={addFolder.busy.value} onClick={showFolder}>
        Choose the folder
      </button>
      <button type="button" disabled={takeOff.busy.value} onClick={() => takeOff()}>
        Take it off the list
      </button>
      <Refusal of={addFolder} />
      <Refusal of={takeOff} />
    </Lost>
  )
}

/** Any other folder becomes a project, too. */
async function showFolder(): Promise<void> {
  const { path, name } = current.peek()!
  const chosen = await velloran.vaultPickFolder(undefined, path)
  if (!chosen.ok) return
  await addFolder([chosen.path])
  if (project.peek() !== path && projects.peek()?.projects.some(other => other.path === path))
    tell(`That folder is a project of its own now. The one of ${name} is still not found.`)
}

/** What only the trash brings back, or the cloud. */
function Lost({ title, text, children }: { title: string; text: string; children: ComponentChildren }) {
  return (
    <Empty title={title}>
      <p role="alert">{text}</p>
      {current.value?.vaultAt !== undefined && (
        <button type="button" disabled={getNewCopy.busy.value} onClick={() => getNewCopy()}>
          {getNewCopy.busy.value ? 'Getting it' : 'Get a new copy'}
        </button>
      )}
      <Refusal of={getNewCopy} />
      {children}
    </Empty>
  )
}

async function lookAgain(): Promise<void> {
  await refreshProjects()
  await refreshChanges()
}

/** Single files that no save takes, and why. */
export const IN_NO_SAVE = 'Can’t be saved'
const WHY_IN_NONE: Partial<Record<InNoSave['why'], string>> = {
  unreadable: 'another program holds it, or it may not be read',
  filled: 'another project fills this folder: save it there',
  name: 'no save can hold its name',
  project: 'a project of its own: move it out',
  kept: 'what you typed, to copy from',
}

export const whyInNone = ({ path, why }: InNoSave): string | undefined =>
  why === 'outside' ? `not while “${path.split('/', 1)[0]}” is switched off` : WHY_IN_NONE[why]

/** Where the folder of such a file is switched on again. */
export function SwitchedOff() {
  if (!unsavable.value.some(({ why }) => why === 'outside')) return null
  return (
    <Note icon="folder">
      <span class="grow">Switch the folder on to save what is in it.</span>
      <ToFolders />
    </Note>
  )
}

export const ToFolders = () => (
  <button type="button" onClick={() => lookAtSettings(FILES_HERE)}>
    Settings
  </button>
)

/**
 * A terminal or an AI agent may have gone back: the person need not know of it. What they save here are their own changes
 * alone; to take files back for everybody, the line of time has a button.
 */
export function OnOlderSave() {
  if (!older.value) return null
  const { on, files } = older.value
  return (
    <Note icon="waits" bad>
      <span class="grow">
        The folder is as it was in save {on}. {files ? count(files, 'file') : 'Files'} changed since.
        {!!changed.value?.length && ' Saving adds your own changes to the newest save, and goes there.'}
      </span>
      <button type="button" disabled={get.busy.value} onClick={() => get()}>
        Go to the newest
      </button>
    </Note>
  )
}

/** Whoever put a backup back may still have the history that lay there before. */
export function OlderHistory() {
  if (!olderHistory.value) return null
  return (
    <Note icon="warning" bad>
      <span>{sentence(olderHistory.value)}</span>
    </Note>
  )
}

/** What others changed, too, and Velloran could not keep in two versions: until somebody chooses, nothing can be saved. */
export function WaitingMerge() {
  if (!mergeWaits.value) return null
  const files = current.value?.conflictFiles ?? []
  const what = files.length === 1 ? files[0] : files.length > 1 ? count(files.length, 'file') : 'The same files'
  return (
    <>
      <Note icon="two versions" bad>
        <span class="grow">
          {what} changed here and on the other side. Which version stays? Nothing can be saved before.
        </span>
        <button type="button" disabled={endMerge.busy.value} onClick={() => endMerge('mine')}>
          Keep yours
        </button>
        <button type="button" disabled={endMerge.busy.value} onClick={() => endMerge('theirs')}>
          Keep theirs
        </button>
        <button type="button" disabled={endMerge.busy.value} onClick={() => endMerge('undo')}>
          Not now
        </button>
      </Note>
      <Refusal of={endMerge} />
    </>
  )
}

/** Ends the merge that waits: by one side's files, or as if it had never begun. */
const endMerge = action(async (how: 'mine' | 'theirs' | 'undo') => {
  const at = project.peek()!
  const ended = await (how === 'undo' ? velloran.vaultAbortMerge(at) : velloran.vaultResolve(at, how))
  // They were refused because it waited.
  if (ended.ok) for (const one of [save, get, send]) one.forget()
  await Promise.all([refreshProjects(), refreshChanges(), refreshTime(), checkCloud()])
  return ended
})
