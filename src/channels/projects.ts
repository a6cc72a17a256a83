import { asGiven, filledText, project, text, textIfGiven, textOrEmpty, texts } from './marks.ts'
import { asks, changes, looks, person, push } from './table.ts'

/** What the page can ask about projects on this machine. */
export const projectsChannels = {
  vaultAddFolder: asks('vault:add-folder', [person, filledText]),
  vaultAddLink: asks('vault:add-link', [project, text, text, textIfGiven, textIfGiven]),
  vaultAddToProject: asks('vault:add-to-project', [project, textOrEmpty]),
  vaultCreateProject: asks('vault:create-project', [textOrEmpty, textOrEmpty]),
  vaultCreateSubproject: changes('vault:create-subproject', [project, text]),
  vaultDefaultHome: looks('vault:default-home', [textOrEmpty]),
  vaultDropPartialDownload: asks('vault:drop-partial-download', [textOrEmpty]),
  vaultOpenFolder: looks('vault:open-folder', [textOrEmpty]),
  vaultOpened: changes('vault:opened', [project]),
  vaultPartialDownloads: looks('vault:partial-downloads', []),
  vaultPickFolder: changes('vault:pick-folder', [person, asGiven, textOrEmpty]),
  vaultProjectFromPaths: asks('vault:project-from-paths', [textOrEmpty, texts, textIfGiven]),
  vaultProjectLinks: looks('vault:project-links', [project]),
  vaultProjectsState: looks('vault:projects-state', []),
  vaultRelocateProject: asks('vault:relocate-project', [project, textOrEmpty]),
  vaultRememberTab: changes('vault:remember-tab', [project, textOrEmpty]),
  vaultRemoveLink: changes('vault:remove-link', [project, text]),
  vaultRemoveProject: changes('vault:remove-project', [project]),
  vaultRenameProject: changes('vault:rename-project', [project, textOrEmpty]),
  vaultSetProjectIcon: changes('vault:set-project-icon', [project, textOrEmpty]),
  vaultSetProjectIconSeed: changes('vault:set-project-icon-seed', [project, textOrEmpty]),
}

/** News that the page's bridge joins by hand. */
export const projectNewsChannels = {
  treeChanged: push('vault:tree-changed', { armedBy: 'vault:tree-subscribe' }),
  transfers: push('vault:transfers'),
  /** Answers how many run now. */
  transfersNow: looks('vault:transfers-subscribe', []),
}
