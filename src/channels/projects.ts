import { asGiven, filledText, project, text, textIfGiven, textOrEmpty, texts } from './marks.ts'
import { person, push, request } from './table.ts'

/** What the page can ask about projects on this machine. */
export const projectsChannels = {
  vaultAddFolder: request('vault:add-folder', [person, filledText]),
  vaultAddLink: request('vault:add-link', [project, text, text, textIfGiven, textIfGiven]),
  vaultAddToProject: request('vault:add-to-project', [person, project, textOrEmpty]),
  vaultCreateProject: request('vault:create-project', [person, textOrEmpty, textOrEmpty]),
  vaultCreateSubproject: request('vault:create-subproject', [project, text]),
  vaultDefaultHome: request('vault:default-home', [textOrEmpty]),
  vaultDropPartialDownload: request('vault:drop-partial-download', [textOrEmpty]),
  vaultOpenFolder: request('vault:open-folder', [textOrEmpty]),
  vaultOpened: request('vault:opened', [project]),
  vaultPartialDownloads: request('vault:partial-downloads', []),
  vaultPickFolder: request('vault:pick-folder', [person, asGiven, textOrEmpty]),
  vaultProjectFromPaths: request('vault:project-from-paths', [person, textOrEmpty, texts, textIfGiven]),
  vaultProjectLinks: request('vault:project-links', [project]),
  vaultProjectsState: request('vault:projects-state', []),
  vaultRelocateProject: request('vault:relocate-project', [person, project, textOrEmpty]),
  vaultRememberTab: request('vault:remember-tab', [project, textOrEmpty]),
  vaultRemoveLink: request('vault:remove-link', [project, text]),
  vaultRemoveProject: request('vault:remove-project', [project]),
  vaultRenameProject: request('vault:rename-project', [project, textOrEmpty]),
  vaultSetProjectIcon: request('vault:set-project-icon', [project, textOrEmpty]),
  vaultSetProjectIconSeed: request('vault:set-project-icon-seed', [project, textOrEmpty]),
}

/** News that the page's bridge joins by hand. */
export const projectNewsChannels = {
  treeChanged: push('vault:tree-changed', { armedBy: 'vault:tree-subscribe' }),
  transfers: push('vault:transfers'),
  /** Answers how many run now. */
  transfersNow: request('vault:transfers-subscribe', []),
}
