/*
 * Shows one switch for each top folder of the project and turns the switches back into the list of
 * paths that the copy leaves out. The folders on the disk and in the cloud are merged into one set
 * of names, `foldersHere` reads from the view which of them are here, and `leftOut` makes the
 * whole new list when a switch is turned. `setView` writes that list, and then the view is read
 * again. What still lies here of a folder that is off goes by a step of its own, `clear`.
 */
import { type CopyView, velloran } from '../bridge.ts'
import { size } from '../counts-and-sizes.ts'
import { useAnswer } from '../parts/loading.tsx'
import { Refusal, Unread } from '../parts/notes.tsx'
import { onDisk } from '../paths.ts'
import { listed } from '../people-names.ts'
import { action } from '../state/button-action.ts'
import { clashes, refreshChanges, unsavable } from '../state/changes.ts'
import { farIn } from '../state/files.ts'
import { asideTold } from '../state/just-done.ts'
import { project } from '../state/place.ts'
import { current, tellOf } from '../state/projects.ts'
import { deleteCopy } from '../state/remove-project.ts'
import { Option, Switch } from './option.tsx'

/** Which folders of the project lie on this computer. */
export function FilesHere() {
  const root = project.value!
  const { answer, failed, again } = useAnswer(async () => {
    const [view, disk, left] = await Promise.all([
      velloran.vaultViewRulesOf(root),
      velloran.browseDir(root, 500, {}),
      velloran.vaultPruneOutOfView(root, false),
    ])
    return { view, left, entries: disk.entries }
  }, [root, unsavable.value])
  // It depends on `answer`, so the cloud's top level is asked for anew after the copy was read
  // again.
  const { answer: far } = useAnswer(() => farIn(root, ''), [root, answer])
  const isSent = current.value?.vaultAt !== undefined
  const { view, left, entries = [] } = answer ?? {}
  // Both versions of a clash are saved, whichever lies at its place.
  const unsaved = left?.unsaved.filter(path => !clashes.value.some(clash => clash.path === path)) ?? []
  // A folder that was switched off and removed is missing from the disk, so its name has to come
  // from the cloud. One that lies in both places comes twice, and the set below makes it one
  // switch.
  const names = [...entries, ...(far?.entries ?? [])]
    .filter(({ isDir, name }) => isDir && !name.startsWith('.'))
    .map(({ name }) => name)
  const folders = [...new Set(names)].sort((a, b) => a.localeCompare(b))
  const here = foldersHere(view, folders)
  // The view is there whenever this runs, as the switches stay disabled until it is read and
  // faithful. They wait for the cloud's names too: under a view that keeps, a folder missing from
  // `folders` would not get into the new list of what is left out.
  const turn = (name: string, on: boolean) =>
    setView(leftOut(view!, folders, on ? [...here, name] : here.filter(other => other !== name))).then(again)
  return (
    <>
      <section>
        <h2>Folders on this computer</h2>
        <p class="soft">The others stay in the cloud, and come back when you ask for them.</p>
        {failed && <Unread why={failed} again={again} />}
        {view && !view.faithful && <Option title="Rules that somebody wrote by hand say more than this list can." />}
        {folders.map(name => (
          <Switch
            key={name}
            title={name}
            on={here.includes(name)}
            busy={!isSent || !far || !view?.faithful || setView.busy.value}
            turn={on => turn(name, on)}
          />
        ))}
        {answer && far && folders.length === 0 && <Option title="This project has no folders." />}
        {!isSent && folders.length > 0 && <small>A folder can stay in the cloud once the project was sent.</small>}
        <Refusal of={setView} />
        {!!left?.entries.length && (
          <Option
            title={`Still on this computer: ${listed(left.entries.map(({ name }) => name))}`}
            about={`${size(left.bytes)}, all of it in your saves.`}
          >
            <button type="button" disabled={clear.busy.value} onClick={() => clear().then(again)}>
              {clear.busy.value ? 'Removing it' : 'Remove it here'}
            </button>
          </Option>
        )}
        <Refusal of={clear} />
        {unsaved.length > 0 && (
          <Option title={notSavedTold(unsaved)} about="Switch it on again, and save, to have that in the project." />
        )}
      </section>
      {isSent && (
        <section>
          <h2>The whole copy</h2>
          <Option title="Copy on this computer" about={onDisk(root, '')}>
            <button type="button" disabled={deleteCopy.busy.value} onClick={() => deleteCopy()}>
              {deleteCopy.busy.value ? 'Removing it' : 'Remove it here'}
            </button>
          </Option>
          <Refusal of={deleteCopy} />
        </section>
      )}
    </>
  )
}

/** "raw/r.txt is not saved, and will not be while “raw” is off." */
function notSavedTold(files: readonly string[]): string {
  const folders = listed(files.map(path => `“${path.split('/', 1)[0]}”`))
  const [is, are] = [files.length === 1 ? 'is' : 'are', folders.includes(' and ') ? 'are' : 'is']
  return `${listed([...files], 'files')} ${is} not saved, and will not be while ${folders} ${are} off.`
}

/** Which of a project's folders the copy on this computer has. */
export function foldersHere(view: CopyView | undefined, folders: string[]): string[] {
  // Here the paths are what stays, in the other modes what is left out. Of a, b and c, the paths b
  // and c leave b and c here in the first case, and a in the second. Without a view each folder
  // counts as here.
  if (view?.mode === 'keep') return folders.filter(name => view.paths.includes(name))
  return folders.filter(name => !view?.paths.includes(name))
}

/** What the copy leaves out when it has these folders. Files and deeper folders have no switch, and stay as they are. */
export function leftOut(view: CopyView, folders: string[], here: string[]): string[] {
  // With .env, c/raw and a left out, and only c to be here, .env and c/raw are carried over from
  // the view, and then a and b follow as folders that are not here.
  const others = view.entries.filter(({ path, inView }) => !inView && !folders.includes(path))
  return [...others.map(({ path }) => path), ...folders.filter(name => !here.includes(name))]
}

const setView = action(async (out: string[]) => {
  const entries = out.map(path => ({ path, inView: false }))
  // An empty list means that nothing is left out. Otherwise the mode is exclude even where the
  // view kept folders before, because `leftOut` has already turned those into what is left out.
  const mode = out.length > 0 ? 'exclude' : 'whole'
  // Read once before the wait, so that the message goes to this project even if another is opened
  // meanwhile.
  const root = project.peek()!
  const answer = await velloran.vaultSparseSet(root, mode, entries, false, false)
  tellOf(root, asideTold(answer))
  void refreshChanges()
  return answer
})

/** Removes what was switched off, but for what is in no save. */
const clear = action(() => velloran.vaultPruneOutOfView(project.peek()!, true))
