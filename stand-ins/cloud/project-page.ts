/*
 * Answers what people ask about their projects and carries out what they change. A handler gets
 * the signed-in account, finds the project together with that account's access, and hands on the
 * refusal if there is none. Then it checks the one right that the action needs, writes to the
 * state and answers. Finding a project doesn't yet allow a change: reading, writing, managing and
 * owning are separate rights.
 */
import { type Account, accountById } from './accounts.ts'
import { type Cloud, now } from './cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text, texts } from './http/answer.ts'
import { byAccount, type Route } from './http/routes.ts'
import {
  type Access,
  accessOf,
  markDeleted,
  markRestored,
  type Project,
  projectById,
  projectFor,
  projectsOf,
  renameProject,
  setProtection,
  setPublicLink,
  sharesOf,
} from './projects.ts'
import { sizeOfMain } from './saves.ts'
import { byAccountToken } from './scoped-tokens.ts'
import { membersOf, teamById } from './teams.ts'

/** What people see and change of their projects: their names, who may do what there, and whether they stay. */
export const projectPage: Route[] = [
  byAccount('site', 'GET', '/api/me/shares', listProjects),
  byAccount('api', 'POST', '/api/vault/rename', rename),
  byAccount('site', 'POST', '/api/vault/access', changeVisibility),
  byAccount('site', 'GET', '/api/vault/people', listPeople),
  byAccount('site', 'GET', '/api/vault/protect', readProtection),
  byAccount('site', 'POST', '/api/vault/protect', changeProtection),
  byAccount('api', 'GET', '/api/vault/role', readRole),
  byAccountToken('POST', '/usage/forget', forget),
  byAccountToken('POST', '/usage/restore', restore),
]

const NAME_MOST = 60

function listProjects(cloud: Cloud, _ask: Ask, account: Account): Answer {
  const { own, received } = projectsOf(cloud.state, account.id)
  return ok({
    projects: own.map(project => listed(cloud, project)),
    received: received.map(({ role, since, ...project }) => ({ ...listed(cloud, project), permission: role, since })),
  })
}

/**
 * The name sent here is the address; the name that people gave the project goes out as
 * displayName. The size is asked for once for each listed project.
 */
function listed(cloud: Cloud, project: Project): Record<string, unknown> {
  const { id, address, displayName, updated } = project
  return { repositoryId: id, name: address, displayName, updatedAt: updated, bytes: sizeOfMain(cloud, id) }
}

function rename(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = projectFor(cloud, account, ask.body.repository)
  if (!found.ok) return found.answer
  if (found.access.role !== 'write') return refuse(403, 'no_write', 'you can read this project but not rename it')
  const name = text(ask.body.name)
  if (name === '' || name.length > NAME_MOST) return refuse(400, 'bad_name', `a name has 1 to ${NAME_MOST} characters`)
  renameProject(cloud.state, found.project.id, name)
  return ok()
}

function changeVisibility(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = projectFor(cloud, account, ask.body.repositoryId)
  if (!found.ok) return found.answer
  // The text "false" is truthy in JavaScript, so only a real boolean gets through.
  if (typeof ask.body.publicLink !== 'boolean') return refuse(400, 'bad_request', 'say whether it gets a public link')
  if (!found.access.manages) {
    return refuse(403, 'not_admin', "only the team's owner and admins switch a project between private and public")
  }
  setPublicLink(cloud.state, found.project.id, ask.body.publicLink)
  // It comes after the write, so that whatever it reads of the state has the new setting.
  cloud.bells.review()
  return ok()
}

function listPeople(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = projectFor(cloud, account, ask.query.get('repository'))
  if (!found.ok) return found.answer
  const { project, access } = found
  // Whoever merely reads a public project gets past projectFor with no role, and is stopped here.
  if (access.role === null) return refuse(403, 'no_access', 'only the people of a project see who they are')
  const members = membersOf(cloud.state, project.team)
  const onTeam = new Set(members.map(member => member.account))
  // An invitation to the team also shares the project, so the same person can be in both lists.
  // They are shown once, as a member with a badge.
  const shares = sharesOf(cloud.state, project.id).filter(share => !onTeam.has(share.account))
  return ok({
    role: access.role,
    runs: false,
    team: teamById(cloud.state, project.team)?.name ?? null,
    publicLink: project.publicLink,
    people: [
      ...members.map(({ account: id, name, email, badge }) => {
        const { role } = accessOf(cloud.state, project, accountById(cloud.state, id)!)
        return { id, name, email, role, badge }
      }),
      // Whoever manages the project takes guests out by their address. Others have no need of it.
      ...shares.map(({ account: id, name, email, role }) => ({ id, name, role, ...(access.manages && { email }) })),
    ],
  })
}

function readProtection(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = projectFor(cloud, account, ask.query.get('repository'))
  return found.ok ? protectionOf(found.project, found.access) : found.answer
}

function changeProtection(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = projectFor(cloud, account, ask.body.repository)
  if (!found.ok) return found.answer
  if (!found.access.manages) return refuse(403, 'not_admin', "only the team's owner and admins protect main")
  const { off, people, badges } = ask.body
  // Only off: true lifts the protection. A body without it sets one, even when it names nobody.
  setProtection(cloud.state, found.project.id, off === true ? null : { people: texts(people), badges: texts(badges) })
  cloud.bells.review()
  // The project found above was read before the write. Reading it again gives the new protection,
  // and whether the one who changed it may still push to main.
  const changed = projectFor(cloud, account, found.project.id)
  return changed.ok ? protectionOf(changed.project, changed.access) : changed.answer
}

function protectionOf({ protection }: Project, access: Access): Answer {
  // Somebody who only reads a public project learns whether main is protected, not who the people are.
  const { people = [], badges = [] } = (access.role !== null && protection) || {}
  // Whether main is protected can't be told from the lists: they are empty without protection, but
  // also for a reader who has no role.
  return ok({ protected: protection !== null, people, badges, you: access.pushesMain })
}

/** Somebody who is not on a project has no role there; only one that is deleted is not there to have a role on. */
function readRole(cloud: Cloud, ask: Ask, account: Account): Answer {
  // Looked up directly and not through projectFor, so that somebody without a role gets an answer
  // with role null instead of a refusal.
  const project = projectById(cloud.state, text(ask.query.get('repository')).toLowerCase())
  if (!project || project.deletedAt !== null) return refuse(404, 'not_found', 'no such project')
  const { reads, role, manages, owns } = accessOf(cloud.state, project, account)
  // Somebody who writes but neither manages nor owns gets rename true and the other three false.
  const may = { delete: owns, access: manages, rename: role === 'write', people: manages }
  return ok({ role, manages, may, ...(reads && { region: project.region }) })
}

/**
 * 30 days in milliseconds, the unit of now(cloud).
 */
const RESTORABLE_MS = 30 * 24 * 60 * 60 * 1000

/** Deletes a project's cloud copy. Its history is kept until the restore window closes. */
function forget(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = ownedProject(cloud, ask, account)
  if (!found.ok) return found.answer
  const { project } = found
  // ownedProject finds deleted projects too, since restore needs them. Without this check, a
  // second deletion would mark the project again with a later end.
  if (project.deletedAt !== null) return refuse(404, 'not_found', 'this project was deleted already')
  // Capitals in the confirmation don't matter: Plans-000000000001 confirms plans-000000000001. The
  // display name doesn't count.
  if (text(ask.body.confirm).toLowerCase() !== project.address) {
    return refuse(400, 'not_confirmed', "the deletion is confirmed with the project's address")
  }
  // Null means that there is no way back: restore refuses it like a time that has passed, and the
  // answer leaves out restore_until. Otherwise the state gets milliseconds and the answer whole
  // seconds, rounded down.
  const until = cloud.switches.deletedForGood ? null : now(cloud) + RESTORABLE_MS
  markDeleted(cloud.state, project.id, now(cloud), until)
  cloud.bells.review()
  return ok(until === null ? {} : { restore_until: Math.floor(until / 1000) })
}

function restore(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = ownedProject(cloud, ask, account)
  if (!found.ok) return found.answer
  const { id, deletedAt, restoreUntil } = found.project
  // The last millisecond still counts, as only an earlier end is refused. A project that isn't
  // deleted passes too, so asking twice does no harm.
  if (deletedAt !== null && (restoreUntil === null || restoreUntil < now(cloud))) {
    return refuse(410, 'restore_closed', 'the time to restore this project has passed')
  }
  markRestored(cloud.state, id)
  return ok()
}

function ownedProject(
  cloud: Cloud,
  ask: Ask,
  account: Account,
): { ok: true; project: Project } | { ok: false; answer: Answer } {
  const project = projectById(cloud.state, text(ask.body.repository).toLowerCase())
  const access = project && accessOf(cloud.state, project, account)
  // Whoever can't read the project gets the same answer as for one that doesn't exist, and so
  // doesn't learn of it. Only readers are told that they lack the owner's right.
  if (!project || !access?.reads) return { ok: false, answer: refuse(404, 'not_found', 'no such project') }
  if (access.owns) return { ok: true, project }
  return { ok: false, answer: refuse(403, 'rung_too_low', 'only the owner of its team deletes and restores a project') }
}
