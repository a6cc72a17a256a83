import { identity } from '../install/install-identity.ts'
import { friendlyOf } from '../vault/cloud/cloud-projects.ts'
import { projectsNow } from '../vault/projects/projects-file.ts'

/** The folder of the project on this machine that a link names, or null. */
export function resolveDeepLink(address: string): string | null {
  const named = projectNamed(address)
  if (!named) return null
  const { name, id } = named
  const { projects } = projectsNow()
  const byId = id ? projects.find(project => project.repoId?.toLowerCase() === id) : undefined
  if (byId?.path) return byId.path
  const names = [name, friendlyOf(name)]
  return projects.find(project => names.includes(project.name.toLowerCase()))?.path ?? null
}

/** The first link of ours among the words that a program was started with. */
export function deepLinkFromArgv(words: string[]): string | null {
  return words.find(isDeepLink) ?? null
}

export function isDeepLink(address: string): boolean {
  return address.startsWith(`${identity().protocol}://`)
}

function projectNamed(address: string): { name: string; id: string } | undefined {
  if (!URL.canParse(address)) return undefined
  const { protocol, host, pathname, searchParams } = new URL(address)
  const [kind, name] = `${host}/${pathname}`.split('/').filter(Boolean)
  if (protocol !== `${identity().protocol}:` || kind !== 'project' || !name) return undefined
  try {
    return { name: decodeURIComponent(name).toLowerCase(), id: (searchParams.get('id') ?? '').toLowerCase() }
  } catch {
    return undefined
  }
}
