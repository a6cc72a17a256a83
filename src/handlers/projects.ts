/*
 * Answers what the page asks about projects and hands the work to the vault. Where a request could
 * do harm, the handler returns a deed instead of acting: a question, the `act` that follows a yes,
 * and sometimes an answer for a no. A folder that the person picks in a chooser needs less asking
 * than one that the page names, since a script in the page could name any. The functions below the
 * handlers word the questions, and those that return a list leave it empty when there is nothing
 * to ask.
 */
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { grantFolder, guardedDeed } from '../app/ask-before-changing.ts'
import { ownFolders, withOwnFolders } from '../app/first-start-folders.ts'
import { showInFileManager } from '../app/open-file.ts'
import { LONGEST_PATH } from '../base/file-names.ts'
import { freeName, isFolder } from '../base/files-and-folders.ts'
import { plainLine } from '../base/plain-text.ts'
import type { Question } from '../base/question.ts'
import { firstFew } from '../base/texts.ts'
import type { projectNewsChannels, projectsChannels } from '../channels/projects.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { isInFolder } from '../install/path-key.ts'
import { lookForShared } from '../vault/cloud/cloud-projects.ts'
import { isHalfMade } from '../vault/folders/folder-for-copy.ts'
import {
  addFolder,
  addProjectLink,
  addToProject,
  createProject,
  createSubproject,
  defaultHome,
  dropPartialDownload,
  getProjectsState,
  markOpened,
  onTransfers,
  onTreeChanged,
  partialDownloads,
  projectFromPaths,
  projectLinks,
  relocateProject,
  rememberTab,
  removeProject,
  removeProjectLink,
  renameProject,
  resumeProjects,
  setAsideIn,
  setProjectIcon,
  setProjectIconSeed,
  transfersActive,
} from '../vault/index.ts'
import { hasStrangeHistory } from '../vault/projects/strange-history.ts'
import { CANCELED, caught, unasked, whereAllowed, withState } from './wrap-handlers.ts'

export const projectsHandlers = (desktop: Pick<Desktop, 'facts' | 'shell'>) =>
  ({
    // The answer waits neither for the projects to be taken up nor for the look at shared ones. A
    // failure of the first is just logged.
    vaultProjectsState: async () => {
      // It takes as long as there are projects, and tells what it finds.
      resumeProjects().catch(error => console.warn(`[vault] the projects were not taken up: ${error.message}`))
      // Read first: a state that waited for them could be older than the next one.
      const own = await ownFolders(desktop.facts)
      const state = await getProjectsState({ cloud: 'cached' })
      // Who has no project yet may wait for the one that they were invited to.
      if (state.projects.length === 0) void lookForShared()
      return withOwnFolders(own, state)
    },
    vaultOpened: markOpened,
    vaultRememberTab: rememberTab,
    vaultAddFolder: async (person, named) => {
      // Both can apply at once, and then the home folder comes first. For an ordinary folder the
      // list is empty.
      const further = (folder: string) => [...wholeHome(folder), ...strangeHistory(folder)]
      // Here the page named the folder, so the guard has its own question about the place, and
      // `further` comes on top of it.
      if (named) return guardedDeed([{ op: 'root', path: named }], () => addFolder(named), further(named))
      const [folder] = await person.choose(
        { what: 'folder', title: 'Add a folder as a project', button: 'Add folder' },
        'focused',
      )
      if (!folder) return unasked(() => CANCELED)
      // Choosing the folder settles which one is meant, but not that it is the whole home or
      // brings a history from elsewhere, so these are still asked about.
      return { question: further(folder), act: () => addFolder(folder), no: () => CANCELED }
    },
    vaultCreateProject: whereAllowed((_, folder) => (folder ? [{ op: 'root', path: folder }] : []), createProject),
    vaultDefaultHome: caught(name => ({ ok: true, path: defaultHome(name) })),
    vaultRelocateProject: whereAllowed((_, folder) => [{ op: 'root', path: folder }], relocateProject),
    vaultRemoveProject: withState('removed', path => removeProject(path)),
    vaultRenameProject: renameProject,
    vaultSetProjectIcon: setProjectIcon,
    vaultSetProjectIconSeed: setProjectIconSeed,
    vaultPickFolder: async (person, _, start) => {
      const [path] = await person.choose(
        {
          what: 'folder',
          make: true,
          title: 'Choose the folder for this project (Velloran will save into it)',
          button: 'Use this folder',
          start: nearestFolder(start),
        },
        'focused',
      )
      if (!path) return CANCELED
      // Remembers the choice, so that creating the project in this folder does not ask the person
      // about the same place again.
      grantFolder(path)
      return { ok: true, path }
    },
    vaultOpenFolder: path => showInFileManager(desktop.shell, path),
    vaultAddToProject: whereAllowed(
      (project, path) => [
        { op: 'move-from', path },
        { op: 'move-to', path: join(project, freeName(project, basename(path))) },
      ],
      addToProject,
    ),
    // The files leave the places where they are, so each path is named as moved away, next to the
    // folder that becomes the project. Two paths make three entries for the guard.
    vaultProjectFromPaths: (folder, paths, name) =>
      guardedDeed(
        [{ op: 'root', path: folder }, ...paths.map(path => ({ op: 'move-from' as const, path }))],
        () => projectFromPaths(folder, paths, name),
        strangeHistory(folder),
      ),
    vaultCreateSubproject: createSubproject,
    vaultProjectLinks: projectLinks,
    // The question comes every time, also for a folder within the same project, because a link
    // keeps bringing in what others write later.
    vaultAddLink: (project, folder, target, source, pin) => ({
      question: fromOthers(project, folder, target),
      act: () => addProjectLink(project, folder, target, source, pin),
    }),
    vaultRemoveLink: removeProjectLink,
    vaultPartialDownloads: partialDownloads,
    vaultDropPartialDownload: path => {
      // Files that the person changed are the greater loss, so the question names them if there
      // are some. Otherwise it warns just of fetching again.
      const aside = setAsideIn(path)
      return { question: aside ? lostWithThem(aside.files) : moreToFetch(path), act: () => dropPartialDownload(path) }
    },
  }) satisfies HandlersOf<typeof projectsChannels>

/** An action may start what lies in the folder, on every computer that runs the project's actions. */
function fromOthers(project: string, folder: string, target: string): Question {
  // Folder and project names can hold anything, so they pass through `plainLine` before they stand
  // in a question that the person has to trust.
  const text = `Fill ${plainLine(folder)} in ${plainLine(basename(project))} from another project?`
  const detail = `${plainLine(target)}\n\nWhat is written there, now and later, comes to everybody on this project, and runs where its actions start it. If you did not just ask for this, choose Cancel.`
  return { text, detail, yes: 'Fill it' }
}

/**
 * The list may be missing, which counts as an empty one.
 */
function lostWithThem(files: string[] = []): Question {
  const text = `Delete ${firstFew(files.map(plainLine))}?`
  return {
    text,
    detail: 'You had changed this, and maybe no save has it. If you did not just ask for this, choose Cancel.',
    yes: 'Delete',
  }
}

/**
 * ` ALL ` means every download, whatever its case and the spaces around it, and the question has
 * to say so instead of naming a single download called that.
 */
function moreToFetch(path: string): Question {
  const what =
    path.trim().toLowerCase() === 'all' ? 'all unfinished downloads' : `the unfinished download ${plainLine(path)}`
  const detail = 'What came so far has to come once more. If you did not just ask for this, choose Cancel.'
  return { text: `Delete ${what}?`, detail, yes: 'Delete' }
}

/** The path itself, or the nearest folder above it that exists. */
function nearestFolder(path: string): string | undefined {
  // The path comes from the page and can be of any length; the cut bounds how often the loop below
  // looks at the disk.
  let start = path.slice(0, LONGEST_PATH)
  while (start !== '' && !isFolder(start)) {
    // Cuts at the last separator of either kind: `/none/such` becomes `/none`, then the empty
    // string, which ends the loop. The 0 is for a path without separators: -1 would cut off just
    // its last letter, and the loop would try every shorter name.
    start = start.slice(0, Math.max(start.lastIndexOf('/'), start.lastIndexOf('\\'), 0))
  }
  // Nothing left means no start at all, and the chooser opens where it usually does.
  return start || undefined
}

/** Choosers begin in the home folder, which somebody who only wants to get on takes as it is. */
function wholeHome(folder: string): Question[] {
  // Asks whether the home folder lies in the chosen one, not the other way round, so a folder
  // above it, such as `/home`, counts too.
  if (!isInFolder(homedir(), folder)) return []
  const text = 'Keep the history of your whole home folder?'
  const detail =
    'Everything in it would be saved, also what programs keep there. You can choose a folder in it instead.'
  return [{ text, detail, yes: 'Keep all of it' }]
}

/** A history that this computer never had is opened only when the person says so. */
function strangeHistory(folder: string): Question[] {
  // Half a copy is left out because `addFolder` refuses it anyway, and a question before that
  // would be for nothing.
  if (!hasStrangeHistory(folder) || isHalfMade(folder)) return []
  const text = `Take up the history that ${folder} brings?`
  const detail = 'It was made elsewhere. Take it up only if you trust whoever gave you this folder.'
  return [{ text, detail, yes: 'Take it up' }]
}

/**
 * The first two take subscriptions, and nothing reaches the page before it asks for them. The
 * third answers at once with how many transfers run, so the page has a number to begin with.
 */
export const projectNewsHandlers = {
  treeChanged: onTreeChanged,
  transfers: onTransfers,
  transfersNow: transfersActive,
} satisfies HandlersOf<typeof projectNewsChannels>
