import { hostname } from 'node:os'
import { plainLine } from '../../src/base/plain-text.ts'
import { userName } from '../../src/base/user-name.ts'
import { type Account, accountByEmail, makeAccount } from './accounts.ts'
import { type CloudState, readSetting } from './cloud-state.ts'
import { type Project, projectsOfTeam, shareProject, unshareProject } from './projects.ts'
import { credentialId, credentialsOf, endCredential, newCredential } from './sign-in.ts'
import { addMember, badgeOf, dropInvitation, inviteToTeam, removeMember } from './teams.ts'

/** The label of a key that came with a place on the team. */
const FIRST_KEY = 'an invitation'

type Invite = { name?: string; may: 'read' | 'write'; team?: true }

/** Shares a project with somebody, who gets an account, and answers what they type to take it. */
export function invite(state: CloudState, project: Project, email: string, { name, may, team }: Invite): string {
  const account = makeAccount(state, name ?? email.split('@', 1)[0]!, email)
  shareProject(state, project.id, account.id, may)
  const isNew = team && badgeOf(state, project.team, account.id) === undefined
  if (isNew) {
    addMember(state, project.team, account.id, may === 'write' ? 'editor' : 'reader')
    // Until they have come, with the key or otherwise.
    inviteToTeam(state, project.team, account.email)
  }
  // It stays good until somebody ends it, like every sign-in.
  const key = newCredential(state, account.id, { kind: 'session', label: isNew ? FIRST_KEY : 'a further invitation' })
  return invitation(Number(readSetting(state, 'port')), { account, project: project.displayName, key })
}

/** Ends the key in the lines that somebody was to get. Whoever was on the team before them stays there. */
export function takeLinesBack(state: CloudState, team: string, email: string, lines: string): string | undefined {
  const account = accountByEmail(state, email)
  const [, key] = /^ +\d+-(\w+)$/m.exec(lines) ?? []
  if (!account || !key) return 'there is no key in these lines'
  const isFirst = credentialsOf(state, account.id).some(
    ({ id, label }) => id === credentialId(key) && label === FIRST_KEY,
  )
  endCredential(state, account.id, credentialId(key))
  return isFirst ? letOut(state, team, email) : undefined
}

/** Takes somebody off a team and all its projects, whether they came in already or not, or answers why it can't. */
export function letOut(state: CloudState, team: string, email: string): string | undefined {
  const wasInvited = dropInvitation(state, team, email)
  const guest = accountByEmail(state, email)
  if (!guest) return wasInvited ? undefined : `nobody here has the address ${email}`
  if (badgeOf(state, team, guest.id) === 'owner') return 'the owner of a team stays on it'
  removeMember(state, team, guest.id)
  for (const { id } of projectsOfTeam(state, team)) unshareProject(state, id, guest.id)
  return undefined
}

type Invited = { account: Pick<Account, 'id' | 'name'>; project: string; key: string }

/**
 * What somebody types to reach this cloud, also from another computer, and what they find then. PowerShell, as Windows ships
 * it, runs nothing by the bare names.
 */
export function invitation(port: number, { account, project, key }: Invited, platform = process.platform): string {
  const there = [userName(), hostname()].filter(Boolean).join('@')
  return `From another computer, this line reaches the cloud
for as long as it runs. The cloud's computer needs
an SSH server for it:

  ssh -N -L ${port}:127.0.0.1:${port} ${there.includes(' ') ? `"${there}"` : there}

At the cloud's own computer, this gives you a home folder
of your own instead, in each terminal anew:

${homeOfTheirs(account, platform === 'win32')}

Then, in the folder of Velloran
(on another computer, in another terminal):

  npm start

or on Windows:

  npm.cmd start

Its window asks for a link. Paste this key there,
which is for nobody else:

  ${port}-${key}

Then "Get a copy" brings ${plainLine(project)}.
Without a window, this asks for the key:

  bin/quarn auth join

or on Windows:

  bin/quarn.cmd auth join`
}

/** Sign-in and settings lie in the home folder: in the same one, the second person would take the first one's place. */
function homeOfTheirs({ id, name }: Invited['account'], isWindows: boolean): string {
  // Several people may have the same name, or none in these letters.
  const words = name.toLowerCase().match(/[a-z0-9]+/g) ?? []
  const folder = ['velloran', ...words, id.slice(0, 6)].join('-')
  if (!isWindows) return `  mkdir -p ~/${folder} && export HOME=~/${folder}`
  return `  $env:USERPROFILE = "$HOME\\${folder}"
  $env:APPDATA = "$env:USERPROFILE\\AppData\\Roaming"
  $env:LOCALAPPDATA = "$env:USERPROFILE\\AppData\\Local"
  $env:TEMP = "$env:LOCALAPPDATA\\Temp"
  mkdir -Force $env:APPDATA, $env:TEMP`
}
