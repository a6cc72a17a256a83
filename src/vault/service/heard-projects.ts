/*
 * Keeps one open bell for each published project and passes on what it rings. A scan compares the
 * projects file with the map of held projects, closes the bells that no longer fit and opens the
 * missing ones. News from a bell updates the held entry, goes to the linked processes and, for
 * most kinds, to the agents' hooks. Project paths are turned into keys by pathKey, both in that
 * map and in the short-lived lists of subprojects, and a lookup must use the same form.
 */
import { existsSync } from 'node:fs'
import { isRecent } from '../../base/times.ts'
import { isInFolder, pathKey } from '../../install/path-key.ts'
import { vaultRemoteRefusal } from '../engine/vault-address.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { projectsNow } from '../projects/projects-file.ts'
import { askTeamRulesAnew } from '../team/team-rules.ts'
import { mergePresence, sayPresence } from './say-presence.ts'
import type { HeldProject, RingNews, RunningService, ServiceHost, ServiceProject, Subproject } from './service-host.ts'

/** News that concerns presence alone: nothing else of the project has moved. */
const OF_PRESENCE = new Set(['presence', 'presence-refused', 'presence-ask'])

/** Answers what brings the heard projects up to the projects file. */
export function projectScan(service: RunningService, subprojects: SubprojectLists): () => void {
  const { host, projects } = service
  // Starts as true, so a scan with presence on announces nothing by itself; a later switch either
  // way is said once for each held project.
  let saidPresence = true

  return () => {
    const saysPresence = host.presenceOn?.() ?? true
    if (saysPresence !== saidPresence) {
      saidPresence = saysPresence
      for (const key of projects.keys()) sayPresence(service, key)
    }
    let listed: Map<string, ServiceProject>
    try {
      listed = new Map(host.projects().map(project => [pathKey(project.path), project]))
    } catch (error) {
      host.say(`the project list could not be read: ${(error as Error).message}`)
      // An unreadable list is not an empty one: going on would close every bell, so the held
      // projects stay as they are until the next scan.
      return
    }
    for (const [key, held] of projects) {
      // True for a project that left the list and for one whose repository changed. The latter is
      // held anew in the loop below, with its rings back at 0.
      if (listed.get(key)?.repository !== held.p.repository) letGo(service, key, held)
    }
    for (const [key, project] of listed) {
      const held = projects.get(key)
      // The cloud copy may be back.
      if (held?.isGone) held.bell.close()
      else if (held) continue
      // After a `gone` the entry is replaced but its count goes on, so a project at 7 rings
      // continues with 8.
      hold(service, key, project, subprojects, held?.rings)
    }
  }
}

function letGo({ host, projects }: RunningService, key: string, { p, bell }: HeldProject): void {
  bell.close()
  projects.delete(key)
  host.say(`stopped hearing ${p.name}`)
}

/** `rings` goes on counting where agents' news are kept for a count. */
function hold(service: RunningService, key: string, p: ServiceProject, subprojects: SubprojectLists, rings = 0): void {
  const { host, projects } = service
  const news = (told: RingNews) => {
    // A replaced or released bell may still ring; its entry is no longer the one in the map, so
    // that news is dropped. `held` has no value until openBell returns, so a bell must not ring
    // during that call.
    if (projects.get(key) === held) heard(service, key, held, told, subprojects)
  }
  const held: HeldProject = { p, since: Date.now(), rings, last: null, bell: host.openBell(p, news) }
  projects.set(key, held)
  host.say(`hearing ${p.name} (${p.repository})`)
}

function heard(
  service: RunningService,
  key: string,
  held: HeldProject,
  news: RingNews,
  subprojects: SubprojectLists,
): void {
  const { host, tell } = service
  const { path, name, repository } = held.p
  const { kind, msg = {} } = news
  if (kind === 'presence') {
    // Listeners get the merged presence, not just the part that this message brought.
    held.presence = mergePresence(held.presence, msg)
    tell({ kind: 'ring', path, repository, news: { ...news, msg: held.presence } })
  }
  if (kind === 'presence-refused') host.say(`presence on ${name} was not taken: ${whyNotTaken(msg)}`)
  // Must come before sayPresence below, so that the rules are asked for anew first.
  if (kind === 'presence-ask') askTeamRulesAnew()
  if (kind === 'presence-ask' || kind === 'open') sayPresence(service, key)
  if (kind === 'head') subprojects.forget(path)
  // Presence stops here: it raises no count and does not replace the last news.
  if (OF_PRESENCE.has(kind)) return
  held.rings++
  const { msg: _, ...last } = news
  held.last = last
  if (kind === 'gone') held.isGone = true
  tell({ kind: 'ring', path, repository, news })
  // An outbox ring is counted but not passed to the hooks, so they can see gaps: head, outbox,
  // head reach them as 1 and 3.
  if (kind !== 'outbox') host.rang?.(path, held.rings)
}

function whyNotTaken({ reason, cap, bytes }: Record<string, unknown>): string {
  return `${reason ?? 'refused'} (cap ${cap ?? '?'}${bytes === undefined ? '' : `, sent ${bytes} bytes`})`
}

/** The innermost heard project around a folder. */
export function projectAround(projects: ReadonlyMap<string, HeldProject>, folder: string): HeldProject | undefined {
  let inner: string | undefined
  for (const key of projects.keys()) {
    // Folders around the same place lie inside one another, so the longest key is the innermost:
    // for /a/b/c, /a/b wins over /a.
    if (isInFolder(folder, key) && key.length > (inner?.length ?? 0)) inner = key
  }
  return inner === undefined ? undefined : projects.get(inner)
}

/** What was found for the records of the projects file as it stands: the service looks every half a minute. */
const found = new WeakMap<Readonly<ProjectRecord>, ServiceProject>()

/** The published projects that the background service may hear, in the order of the projects file. */
export function serviceProjects(): ServiceProject[] {
  return projectsNow().projects.flatMap(record => {
    if (!record.vaultAt || !existsSync(record.path)) return []
    // Keyed by the record object itself, so a new object is examined afresh. Failures are not kept
    // and are tried again on the next call, while the folder's existence is checked each time.
    const project = found.get(record) ?? hearable(record)
    if (project) found.set(record, project)
    return project ?? []
  })
}

function hearable({ path, name }: Readonly<ProjectRecord>): ServiceProject | undefined {
  const repository = vaultRemoteRefusal(path, []) === null ? repoIdAt(path) : null
  return repository ? { path, name, repository } : undefined
}

const SUBPROJECTS_KEPT_MS = 60_000

/** The subprojects of heard copies, each copy's asked for at most once a minute. */
type SubprojectLists = {
  of(root: string): Promise<Subproject[] | null>
  known(root: string): Subproject[]
  forget(root: string): void
}

export function subprojectLists({ subprojectsOf }: ServiceHost): SubprojectLists {
  const lists = new Map<string, { at: number; asked: Promise<Subproject[] | null>; links: Subproject[] }>()

  async function ask(root: string): Promise<Subproject[] | null> {
    try {
      return subprojectsOf ? await subprojectsOf(root) : []
    } catch {
      // Failure becomes null, because several callers may share this promise and none of them
      // should have to catch.
      return null
    }
  }

  return {
    async of(copy) {
      const key = pathKey(copy)
      const kept = lists.get(key)
      // Hands out the promise, not its result, so callers who come while the question is open
      // share it.
      if (kept && isRecent(kept.at, SUBPROJECTS_KEPT_MS)) return kept.asked
      // The old links are carried over, so `known` still has an answer while the new question is
      // open.
      const list = { at: Date.now(), asked: ask(copy), links: kept?.links ?? [] }
      lists.set(key, list)
      const links = await list.asked
      // A failed list is removed so that the next call asks at once. The comparison spares a newer
      // list that took its place after a `forget`.
      if (links) list.links = links
      else if (lists.get(key) === list) lists.delete(key)
      return links
    },
    known: copy => lists.get(pathKey(copy))?.links ?? [],
    forget: copy => void lists.delete(pathKey(copy)),
  }
}
