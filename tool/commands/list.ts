import type { Command } from 'commander'
import { currentShareCredential } from '../../src/vault/cloud/credential.ts'
import { NOT_IN_CLOUD } from '../../src/vault/cloud/no-cloud-words.ts'
import { shareLink } from '../../src/vault/cloud/share-links.ts'
import { getProjectsState, type ProjectEntry, type ProjectsState } from '../../src/vault/folders/projects-state.ts'
import { slugFor } from '../../src/vault/projects/cloud-address.ts'
import { whyListIsClosed } from '../../src/vault/projects/projects-file.ts'
import { advise, answer, projectShown, refuse, shown } from '../answer.ts'
import { padded, terminalWidth } from '../terminal-width.ts'

export function list(command: Command): void {
  command
    .option('--here', 'only the projects on this computer: the cloud is not asked')
    .addHelpText('after', '\nExample:\n  quarn list --json')
    .action(async ({ here, json }: { here?: true; json?: true }) => {
      const asksCloud = !here && currentShareCredential() !== ''
      const state = await getProjectsState({ cloud: asksCloud ? 'cached' : 'none' })
      const closed = state.projects.length === 0 ? whyListIsClosed() : undefined
      if (closed !== undefined) return refuse(closed)
      answer({ ok: true, ...(json ? withLinks(state) : state) }, () => linesOf(state))
      if (asksCloud && !state.cloudOnly) {
        advise(`your other projects in the cloud could not be listed: ${state.cloudError ?? 'it has not answered yet'}`)
      }
    })
}

/** Scripts get the link of everything that is in the cloud; a private one opens for those who may open the project. */
function withLinks(state: ProjectsState): ProjectsState {
  const projects = state.projects.map(project =>
    project.vaultAt ? { ...project, link: shareLink(slugFor(project.path)) } : project,
  )
  const cloudOnly = state.cloudOnly?.map(project => ({ ...project, link: shareLink(project.slug) }))
  return { ...state, projects, ...(cloudOnly && { cloudOnly }) }
}

function linesOf({ projects, cloudOnly }: ProjectsState): string[] {
  const width = Math.max(0, ...projects.map(({ name }) => terminalWidth(projectShown(name))))
  const here = projects.map(
    project => `${padded(projectShown(project.name), width)}  ${shown(project.path)}  ${state(project)}`,
  )
  // A project is cloned by its address, which two of one name do not share.
  const away = (cloudOnly ?? []).map(({ name, slug, received }) => {
    return `  ${shown(slug)}  ${projectShown(name)}${received ? ', shared with you' : ''}`
  })
  return [
    ...(here.length > 0 ? here : ['no project is on this computer yet: `quarn init <folder>` makes one']),
    ...(away.length > 0 ? ['in the cloud, without a copy here (`quarn clone <address>`):', ...away] : []),
  ]
}

function state({ status, detail, vaultAt, remoteGoneAt, cloudDeletedAt, unpushedAt }: ProjectEntry): string {
  if (status !== 'ready') return detail ?? status
  if (cloudDeletedAt) return 'no longer in the cloud'
  if (remoteGoneAt) return NOT_IN_CLOUD
  if (!vaultAt) return 'on this computer only'
  return unpushedAt ? 'in the cloud, with saves not sent yet' : 'in the cloud'
}
