import { asFields, asList, words } from '../../base/json-of.ts'
import type { Refused } from '../../base/refused.ts'
import { askSite } from '../cloud/ask-site.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { apiOrigin } from '../cloud/origins.ts'
import { isRegion, type Region } from '../cloud/regions.ts'
import { NOT_ADMIN, notAdminRefusal } from '../cloud/share-links.ts'
import type { PublishIntent } from '../projects/project-record.ts'
import { loadProjects, projectOf, projectsNow, saveProjects } from '../projects/projects-file.ts'

const QUESTION_MS = 2500
const INTENT_MS = 15_000

/** Where a project that is not published yet is to go, in words for the person. */
type Placement = {
  /** Empty when one of `choose` has to be named. */
  team: string
  publicLink: boolean
  chosen: boolean
  choose?: string[]
  region?: Region
}

/** The placement that a project is to get; null when signed out or when no team is known. */
export async function placementNames(root: string): Promise<Placement | null> {
  const home = projectOf(projectsNow(), root)?.home
  const credential = currentShareCredential()
  if (credential === '') return null
  const shown = { publicLink: home?.publicLink === true, ...(home?.region ? { region: home.region } : {}) }
  let team = home?.team
  if (!team) {
    const { teams } = await askApi('/api/teams')
    const all = asList(teams).map(asFields)
    if (all.length > 1) return { team: '', chosen: false, choose: all.map(({ name }) => String(name)), ...shown }
    team = words(all[0]?.id)
  }
  if (!team) return null
  const said = await askApi(`/api/teams/${encodeURIComponent(team)}`)
  const name = words(asFields(said.team).name)
  return name ? { team: name, chosen: home !== undefined, ...shown } : null
}

/** What the API says, or nothing when it does not say yes in time. */
async function askApi(route: string): Promise<Record<string, unknown>> {
  const asked = await askSite(apiOrigin() + route, { timeoutMs: QUESTION_MS })
  return asked.ok ? asked.said : {}
}

/** Keeps, or with null forgets, what a project is to get when it is published. */
export function setHome(
  root: string,
  given: unknown,
): { ok: true; home: PublishIntent | null } | { ok: false; error: string } {
  const file = loadProjects()
  const record = projectOf(file, root)
  if (!record) return { ok: false, error: 'project not found' }
  if (record.vaultAt && !record.cloudDeletedAt && !record.remoteGoneAt) {
    const error =
      "this project is hosted: its team is fixed, and its team's owner switches it between private and public with `quarn visibility`"
    return { ok: false, error }
  }
  const home = given === null ? null : cleanIntent(given)
  if (given !== null && !home) return { ok: false, error: 'name a team, public or private, or a region' }
  if (home) record.home = home
  else delete record.home
  const saved = saveProjects(file)
  return saved.ok ? { ok: true, home } : saved
}

/** The valid fields of an intent, or null when none is valid. */
export function cleanIntent(value: unknown): PublishIntent | null {
  const { team, publicLink, region } = asFields(value)
  const intent: PublishIntent = {
    ...(typeof team === 'string' && /^[A-Za-z0-9_-]{1,128}$/.test(team) ? { team } : {}),
    ...(typeof publicLink === 'boolean' ? { publicLink } : {}),
    ...(isRegion(region) ? { region } : {}),
  }
  return Object.keys(intent).length === 0 ? null : intent
}

/** Tells the site what the project that is about to be made at an address gets; answers its region. */
export async function declareIntent(
  slug: string,
  intent: PublishIntent,
): Promise<{ ok: true; region?: Region } | Refused> {
  const { team, region } = intent
  const set = await askSite(`${apiOrigin()}/api/projects/intent`, {
    body: { name: slug, team, publicLink: intent.publicLink === true, region },
    timeoutMs: INTENT_MS,
    refused: status => `the project's team, who opens it and its region could not be set (${status})`,
  })
  if (!set.ok) return set.code === NOT_ADMIN ? { ...set, error: notAdminRefusal } : set
  return { ok: true, ...(isRegion(set.said.region) ? { region: set.said.region } : {}) }
}
