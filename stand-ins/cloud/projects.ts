/*
 * Keeps projects and their shares in a SQL database, and works out what an account may do with a
 * project. Rows pass through one converter, project(), which gives callers the Project shape.
 * Access is computed anew on each call from the team badge, the share and the public link, so
 * nothing has to be refreshed when one of them changes. Writes that alter rights also add one to
 * the project's scope, the number that tokens are compared with, while renaming and touching leave
 * it alone. For the site, projectFor checks access first and savesFor builds on it to reach the
 * saves.
 */
import type { Account } from './accounts.ts'
import type { Cloud } from './cloud-context.ts'
import type { CloudState } from './cloud-state.ts'
import { type Answer, refuse, text } from './http/answer.ts'
import { badgeOf } from './teams.ts'
import type { VaultRepository } from './vault-types.ts'

export const REGIONS = ['wnam', 'enam', 'weur', 'eeur', 'apac', 'oc'] as const

export type Project = {
  id: string
  address: string
  displayName: string
  owner: string
  team: string
  region: string
  publicLink: boolean
  /** Who pushes main, when it is protected. */
  protection: Protection | null
  deletedAt: number | null
  restoreUntil: number | null
  /** It was restored: its link shows nothing until it is published anew. */
  linkWaits: boolean
  /** The sentence shown for a project taken down. */
  takenDown: string | null
  /** Raised by every change of who may do what: tokens of a lower number are stale. */
  scope: number
  made: number
  updated: number
}
/**
 * Either list is enough: an account passes when it is named in people or when its badge is in
 * badges.
 */
type Protection = { people: string[]; badges: string[] }

/** What one account may do with a project. A stranger on a public link has no role and reads. */
export type Access = {
  role: 'read' | 'write' | null
  reads: boolean
  /** Admins and the owner of the team decide who does what; the owner alone deletes. */
  manages: boolean
  owns: boolean
  pushesMain: boolean
}

const NO_ACCESS: Access = { role: null, reads: false, manages: false, owns: false, pushesMain: false }

type NewProject = Pick<Project, 'id' | 'address' | 'displayName' | 'owner' | 'team' | 'region' | 'publicLink'>

/**
 * Sets made and updated to the same moment. The columns not listed here, such as scope, are left
 * to the table's own defaults.
 */
export function insertProject(state: CloudState, project: NewProject): void {
  state
    .prepare(
      `INSERT INTO projects (id, address, display_name, owner, team, region, public_link, made, updated)
       VALUES (@id, @address, @displayName, @owner, @team, @region, @publicLink, @now, @now)`,
    )
    .run({ ...project, publicLink: Number(project.publicLink), now: Date.now() })
}

/**
 * Finds deleted and taken down projects too, so callers have to check deletedAt and takenDown
 * themselves.
 */
export function projectById(state: CloudState, id: string): Project | undefined {
  return project(state.prepare('SELECT * FROM projects WHERE id = ?').get(id))
}

/** By its address or its repository id, in any letter case. */
export function projectAt(state: CloudState, address: string): Project | undefined {
  const word = address.toLowerCase()
  return project(state.prepare('SELECT * FROM projects WHERE address = ?').get(word)) ?? projectById(state, word)
}

/** By the name that people read, which several projects may have. */
export function projectsCalled(state: CloudState, name: string): Project[] {
  const rows = state.prepare('SELECT * FROM projects WHERE display_name = ? COLLATE NOCASE AND deleted_at IS NULL')
  return rows.all(name).map(row => project(row)!)
}

/**
 * Does not look at deletedAt or takenDown: a deleted project still yields its usual access, and
 * callers test those separately.
 */
export function accessOf(state: CloudState, project: Project, account: Account): Access {
  const badge = badgeOf(state, project.team, account.id)
  const share = state
    .prepare('SELECT role FROM shares WHERE project = ? AND account = ?')
    .pluck()
    .get(project.id, account.id)
  const manages = badge === 'owner' || badge === 'admin'
  // Badge and share add up and the stronger one counts: a write share lifts a member with a lesser
  // badge to write, while a read share takes nothing from an editor.
  const role = manages || badge === 'editor' || share === 'write' ? 'write' : badge || share ? 'read' : null
  // Without badge or share, the public link alone decides whether the account reads.
  if (role === null) return { ...NO_ACCESS, reads: project.publicLink }
  // No protection lets everyone who writes push main. Protection with two empty lists lets nobody,
  // not even the owner, since managing gives no exemption here.
  const named =
    project.protection === null ||
    project.protection.people.some(person => isNamed(person, account)) ||
    (badge !== undefined && project.protection.badges.includes(badge))
  return { role, reads: true, manages, owns: badge === 'owner', pushesMain: role === 'write' && named }
}

/**
 * Sharing again writes a new since, which puts the project first among those the account has
 * received.
 */
export function shareProject(state: CloudState, project: string, account: string, role: 'read' | 'write'): void {
  state
    .prepare('INSERT OR REPLACE INTO shares (project, account, role, since) VALUES (?, ?, ?, ?)')
    .run(project, account, role, Date.now())
  raiseScope(state, project)
}

/**
 * The scope rises even when there was no share to delete.
 */
export function unshareProject(state: CloudState, project: string, account: string): void {
  state.prepare('DELETE FROM shares WHERE project = ? AND account = ?').run(project, account)
  raiseScope(state, project)
}

type Share = { account: string; name: string; email: string; role: string }

/**
 * A share of a deleted account is left out of the list, though its row stays.
 */
export function sharesOf(state: CloudState, project: string): Share[] {
  const shares = state.prepare(
    'SELECT account, name, email, role FROM shares JOIN accounts ON id = account WHERE project = ? AND deleted = 0',
  )
  return shares.all(project) as Share[]
}

/** The projects of the account's teams, then those others shared with it; deleted ones are left out. */
export function projectsOf(state: CloudState, account: string): { own: Project[]; received: (Project & Received)[] } {
  const own = state.prepare(
    `SELECT projects.* FROM projects JOIN members ON members.team = projects.team
     WHERE members.account = ? AND deleted_at IS NULL ORDER BY projects.updated DESC`,
  )
  // Projects of teams that the account belongs to are excluded, so one that is also shared with it
  // appears under own and not twice.
  const received = state.prepare(
    `SELECT projects.*, shares.role, shares.since FROM projects JOIN shares ON project = projects.id
     WHERE shares.account = @account AND deleted_at IS NULL
       AND projects.team NOT IN (SELECT team FROM members WHERE account = @account)
     ORDER BY shares.since DESC`,
  )
  return {
    own: own.all(account).map(row => project(row)!),
    received: received.all({ account }).map(row => ({ ...project(row)!, ...(row as Received) })),
  }
}
type Received = { role: string; since: number }

export function projectsOfTeam(state: CloudState, team: string): Project[] {
  const rows = state.prepare('SELECT * FROM projects WHERE team = ? AND deleted_at IS NULL ORDER BY made').all(team)
  return rows.map(row => project(row)!)
}

export function renameProject(state: CloudState, id: string, name: string): void {
  state.prepare('UPDATE projects SET display_name = ?, updated = ? WHERE id = ?').run(name, Date.now(), id)
}

/**
 * Setting the value it already has matches no row, so the scope stays and tokens in use remain
 * current.
 */
export function setPublicLink(state: CloudState, id: string, publicLink: boolean): void {
  state
    .prepare('UPDATE projects SET public_link = @to, scope = scope + 1 WHERE id = @id AND public_link <> @to')
    .run({ id, to: Number(publicLink) })
}

/**
 * Null is stored as SQL NULL and lifts the protection; anything else is stored as JSON, which
 * project() parses again.
 */
export function setProtection(state: CloudState, id: string, protection: Protection | null): void {
  state
    .prepare('UPDATE projects SET protection = ?, scope = scope + 1 WHERE id = ?')
    .run(protection && JSON.stringify(protection), id)
}

export function setTakenDown(state: CloudState, id: string, sentence: string | null): void {
  state.prepare('UPDATE projects SET taken_down = ?, scope = scope + 1 WHERE id = ?').run(sentence, id)
}

/**
 * With a null restoreUntil, a later restore leaves no mark behind and the link does not wait.
 */
export function markDeleted(state: CloudState, id: string, at: number, restoreUntil: number | null): void {
  state
    .prepare('UPDATE projects SET deleted_at = ?, restore_until = ?, scope = scope + 1 WHERE id = ?')
    .run(at, restoreUntil, id)
}

/** The time that is left in `restore_until` tells that the link waits. */
export function markRestored(state: CloudState, id: string): void {
  state.prepare('UPDATE projects SET deleted_at = NULL, scope = scope + 1 WHERE id = ?').run(id)
}

/**
 * Ends the wait after a restore. A project that is still deleted is skipped, because its
 * restore_until is still the time limit of the deletion.
 */
export function serveLink(state: CloudState, id: string): void {
  state.prepare('UPDATE projects SET restore_until = NULL WHERE id = ? AND deleted_at IS NULL').run(id)
}

/**
 * Moves the project to the front of its team members' own list, which is sorted by updated.
 */
export function touchProject(state: CloudState, id: string): void {
  state.prepare('UPDATE projects SET updated = ? WHERE id = ?').run(Date.now(), id)
}

/**
 * A token minted at scope 4 no longer matches once this makes it 5. Adding within the statement
 * avoids reading the number first.
 */
export function raiseScope(state: CloudState, id: string): void {
  state.prepare('UPDATE projects SET scope = scope + 1 WHERE id = ?').run(id)
}

function isNamed(person: string, account: Account): boolean {
  const word = person.trim().toLowerCase()
  return word === account.id || word === account.email.toLowerCase()
}

/**
 * Passes undefined through for a lookup that found nothing; rows that come from all() are never
 * undefined, hence the assertions there.
 */
function project(row: unknown): Project | undefined {
  if (row === undefined) return undefined
  const r = row as Record<string, string> & Record<string, number>
  return {
    id: r.id!,
    address: r.address!,
    displayName: r.display_name!,
    owner: r.owner!,
    team: r.team!,
    region: r.region!,
    publicLink: Boolean(r.public_link),
    protection: r.protection ? (JSON.parse(r.protection) as Protection) : null,
    deletedAt: r.deleted_at ?? null,
    restoreUntil: r.restore_until ?? null,
    linkWaits: r.deleted_at === null && r.restore_until !== null,
    takenDown: r.taken_down ?? null,
    scope: r.scope!,
    made: r.made!,
    updated: r.updated!,
  }
}

/** The project that a person names on the site, when they may know of it. */
export function projectFor(
  cloud: Cloud,
  account: Account,
  id: unknown,
): { ok: true; project: Project; access: Access } | { ok: false; answer: Answer } {
  const project = projectById(cloud.state, text(id).toLowerCase())
  const access = project && accessOf(cloud.state, project, account)
  // Missing, unreadable and deleted projects get the same answer, so a stranger cannot learn from
  // it which ids exist.
  if (!project || !access?.reads || project.deletedAt !== null) {
    return { ok: false, answer: refuse(404, 'not_found', 'no such project, or you are not on it') }
  }
  return { ok: true, project, access }
}

/** The saves of a project that a person names on the site; one that was taken down shows none. */
export function savesFor(
  cloud: Cloud,
  account: Account,
  id: unknown,
): { ok: true; project: Project; saves: VaultRepository } | { ok: false; answer: Answer } {
  const found = projectFor(cloud, account, id)
  if (!found.ok) return found
  const { project } = found
  // Checked after access, so the sentence reaches only those who may read the project.
  if (project.takenDown !== null) return { ok: false, answer: refuse(403, 'taken_down', project.takenDown) }
  return { ok: true, project, saves: cloud.vault.create(project.id) }
}
