import { grantFolder } from '../app/granted-folders.ts'
import type { projectNewsChannels, projectsChannels } from '../channels/projects.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Desktop } from '../desktop/desktop.ts'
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
  removeProjectLink,
  renameProject,
  resumeProjects,
  setProjectIcon,
  setProjectIconSeed,
  transfersActive,
} from '../vault/index.ts'
import { CANCELED, caught, whereAllowed } from './around.ts'
import { nearestFolder, showInFileManager } from './show-folder.ts'

export const projectsHandlers = (desktop: Pick<Desktop, 'shell'>) =>
  ({
    vaultProjectsState: async () => {
      await resumeProjects()
      return getProjectsState({ cloud: 'cached' })
    },
    vaultOpened: markOpened,
    vaultRememberTab: rememberTab,
    vaultAddFolder: async (person, named) => {
      if (named) return whereAllowed(folder => [{ op: 'root', path: folder }], addFolder)(person, named)
      const [folder] = await person.choose(
        { what: 'folder', title: 'Add a folder as a project', button: 'Add folder' },
        'focused',
      )
      return folder ? addFolder(folder) : CANCELED
    },
    vaultCreateProject: whereAllowed((_, folder) => (folder ? [{ op: 'root', path: folder }] : []), createProject),
    vaultDefaultHome: caught(name => ({ ok: true, path: defaultHome(name) })),
    vaultRelocateProject: whereAllowed((_, folder) => [{ op: 'root', path: folder }], relocateProject),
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
      grantFolder(path)
      return { ok: true, path }
    },
    vaultOpenFolder: path => showInFileManager(desktop.shell, path),
    vaultAddToProject: whereAllowed(
      (project, path) => [
        { op: 'move-from', path },
        { op: 'move-to', path: project },
      ],
      addToProject,
    ),
    vaultProjectFromPaths: whereAllowed(
      (folder, paths) => [{ op: 'root', path: folder }, ...paths.map(path => ({ op: 'move-from' as const, path }))],
      projectFromPaths,
    ),
    vaultCreateSubproject: createSubproject,
    vaultProjectLinks: projectLinks,
    vaultAddLink: addProjectLink,
    vaultRemoveLink: removeProjectLink,
    vaultPartialDownloads: partialDownloads,
    vaultDropPartialDownload: dropPartialDownload,
  }) satisfies HandlersOf<typeof projectsChannels>

export const projectNewsHandlers = {
  treeChanged: onTreeChanged,
  transfers: onTransfers,
  transfersNow: transfersActive,
} satisfies HandlersOf<typeof projectNewsChannels>
