/*
 * Draws the screen for keeping the history of a first folder. It offers a short list of suggested
 * folders and a button for choosing another one, and both end in the same addFolder action.
 * Suggestions, sign-in state and progress are read from shared values, so the screen keeps nothing
 * of its own. The outcome is told by the notes below the buttons.
 */
import { since } from '../dates.ts'
import { FromLink } from '../parts/from-link.tsx'
import { JustDone, Refusal } from '../parts/notes.tsx'
import { FolderPicture } from '../parts/thumbnail.tsx'
import { Bar } from '../parts/top-bar.tsx'
import { folderOf, nameOf } from '../paths.ts'
import { addFolder, adding } from '../state/add-project.ts'
import { projects } from '../state/projects.ts'
import { account, signIn } from '../state/sign-in.ts'

const MOST = 4

/** No project yet: one click keeps the history of a folder that is being worked on. */
export function FirstStart() {
  // The state or its suggestions may be absent; the result is then an empty array and no list is
  // drawn. Of six suggestions the first four are shown, in the order they came.
  const suggested = projects.value?.suggestions?.slice(0, MOST) ?? []
  // One flag disables all the folder buttons, since they share addFolder. Which one tells of
  // progress depends on adding: the row with that path says 'Keeping it', and with no path there
  // the lower button says 'Adding it'.
  const isBusy = addFolder.busy.value
  return (
    <>
      <Bar>
        <div class="gap" />
        {account.value?.signedIn === false && account.value.available && (
          <button type="button" class="bare" onClick={signIn}>
            Sign in
          </button>
        )}
      </Bar>
      <main class="first-start">
        <div class="first">
          <div>
            <h1>Which folder's history do you want to keep?</h1>
            <p class="soft">
              Each save is a version you can go back to. The folder stays where it is, and nothing leaves this computer
              until you send it.
            </p>
          </div>
          {suggested.length > 0 && (
            <ul class="wait">
              {suggested.map(({ path, name, lastActiveTs }, at) => (
                <li key={path}>
                  <FolderPicture folder={path} />
                  <span class="grow">
                    <b class="cut" id={`folder${at}`}>
                      {name}
                    </b>
                    <small class="cut">
                      {nameOf(folderOf(path))}
                      {lastActiveTs ? `, changed ${since(lastActiveTs)}` : ''}
                    </small>
                  </span>
                  <button
                    type="button"
                    aria-describedby={`folder${at}`}
                    disabled={isBusy}
                    onClick={() => addFolder([path])}
                  >
                    {isBusy && adding.value === path ? 'Keeping it' : 'Keep its history'}
                  </button>
                </li>
              ))}
            </ul>
          )}
          <div class="drop">
            Drop a folder here, or
            <button type="button" class="main" disabled={isBusy} aria-busy={isBusy} onClick={() => addFolder()}>
              {isBusy && !adding.value ? 'Adding it' : 'Choose a folder'}
            </button>
          </div>
          <Refusal of={addFolder} />
          <JustDone />
          <FromLink />
        </div>
      </main>
    </>
  )
}
