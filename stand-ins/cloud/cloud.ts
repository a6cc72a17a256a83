/*
 * Runs the command line of a small local cloud. `serve` starts the server and stays up until a
 * signal, or the end of its starter, stops it. The other commands do one job on the state in the
 * data folder and end: each goes through `change`, which opens the state, runs the command's
 * function in one transaction, prints the string it returns and closes. Lookups such as
 * `projectNamed` and `accountNamed` run inside that function and throw when they find nothing,
 * which undoes the change. An error from any action reaches the handler after `parseAsync`, which
 * prints its message and exits with 1.
 */
import { join } from 'node:path'
import { Command, InvalidArgumentError } from 'commander'
import { addressHere } from '../../src/base/mail-address.ts'
import { processAlive } from '../../src/base/process-alive.ts'
import { dataFolder } from '../../src/base/program-folders.ts'
import { replaceFile } from '../../src/base/replace-file.ts'
import { accountByEmail, makeAccount } from './accounts.ts'
import { makeEnrollCode } from './actions/runners.ts'
import { type CloudState, openCloudState } from './cloud-state.ts'
import { publishInterface, retireInterfaceKey } from './interfaces.ts'
import { invite, letOut } from './invite.ts'
import { type Project, projectAt, projectsCalled, shareProject } from './projects.ts'
import { serveCloud } from './serve.ts'
import { newCredential } from './sign-in.ts'
import { addMember, BADGES, type Badge, makeTeam, teamById, teamByName } from './teams.ts'

type Invite = { data: string; name?: string; team?: true }

const DATA = 'where the cloud keeps its state'
/** That of the cloud which `npm start` runs. */
const USUAL_DATA = join(dataFolder(), 'velloran', 'local-cloud')

const program = new Command('cloud')
  .description('A small cloud on this machine: accounts, teams, shares and the vault')
  .showHelpAfterError()

// Unlike the other commands, this one has no default for the data folder, so even a start without
// the word `serve` has to name `--data` and `--env`.
program
  .command('serve', { isDefault: true })
  .description('serves until it is stopped; the word itself can be left out')
  .requiredOption('--data <folder>', DATA)
  .requiredOption('--env <file>', 'gets the lines that point a process at this cloud, once it listens')
  .option('--port <port>', 'where to listen; else the port of the last time', portNumber)
  .option('--for-tests', 'opens the address that tests steer the cloud by; it stands in the file too')
  .action(async (options: { data: string; env: string; port?: number; forTests?: boolean }) => {
    const running = await serveCloud(options.data, options)
    const lines = Object.entries(running.env).map(([name, value]) => `export ${name}=${value}\n`)
    // Written only once `serveCloud` has resolved, so whoever reads these lines finds a cloud that
    // already listens.
    replaceFile(options.env, lines.join(''))
    console.log(`the cloud listens at ${running.origin}`)
    const end = () => running.close().then(() => process.exit(0))
    // With `once`, a second signal of the same kind meets Node's default and ends the process at
    // once, even if closing hangs.
    for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, end)
    // A program that started it with a channel takes it along when it ends.
    process.once('disconnect', end)
    if (options.forTests) endWithStarter()
  })

program
  .command('account <name> <email>')
  .description('makes an account, or finds the one of this address, and prints a credential of it')
  .option('--data <folder>', DATA, USUAL_DATA)
  .action((name: string, email: string, options: { data: string }) => {
    change(options.data, state => newCredential(state, makeAccount(state, name, email).id))
  })

program
  .command('enroll [email]')
  .description(
    'prints a one-time code that switches on a machine without the application, for your own actions unless you name somebody',
  )
  .option('--data <folder>', DATA, USUAL_DATA)
  .action((email = addressHere(), options: { data: string }) => {
    // The account has to exist already, the one of the default address too: `accountNamed` makes
    // none.
    change(options.data, state => makeEnrollCode(state, accountNamed(state, email).id))
  })

program
  .command('team <name> <members...>')
  .description(`makes a team, or adds to it; a member is an e-mail address with its badge, as in ann@x.org:admin`)
  .option('--data <folder>', DATA, USUAL_DATA)
  .action((name: string, members: string[], options: { data: string }) => {
    change(options.data, state => {
      // An existing team is found by its name first, then by its id. Only when neither fits is a
      // team made, with the given word as its name.
      const team = teamByName(state, name) ?? teamById(state, name) ?? makeTeam(state, name)
      for (const member of members) {
        const [email, badge = 'editor'] = member.split(':')
        if (!(BADGES as readonly string[]).includes(badge)) throw new Error(`a badge is one of ${BADGES.join(', ')}`)
        // A bad badge or unknown address further down the list throws, and the transaction then
        // takes back the members added before it, and the team if it was new.
        addMember(state, team.id, accountNamed(state, email!).id, badge as Badge)
      }
      return team.id
    })
  })

program
  .command('invite <project> <email> [role]')
  .description('shares a project with somebody, who gets an account, and prints what they type to take it')
  .option('--name <name>', 'their name, for a new account')
  .option(
    '--team',
    "take them into the project's team: they read and write its threads, and open all its projects, later ones too; who may write here may change those as well",
  )
  .option('--data <folder>', DATA, USUAL_DATA)
  .action((named: string, email: string, role: string | undefined, options: Invite) => {
    // An invitation may write unless a role says otherwise, while `share` below falls back to
    // reading.
    change(options.data, state =>
      invite(state, projectNamed(state, named), email, { ...options, may: roleNamed(role ?? 'write') }),
    )
  })

program
  .command('uninvite <project> <email>')
  .description("takes somebody off a project's team, and off all projects of that")
  .option('--data <folder>', DATA, USUAL_DATA)
  .action((named: string, email: string, options: { data: string }) => {
    change(options.data, state => {
      const refusal = letOut(state, projectNamed(state, named).team, email)
      // `letOut` returns its refusal as a value; throwing it makes the command roll back and exit
      // with 1 instead of printing the success line.
      if (refusal) throw new Error(refusal)
      return `${email} is on it no more; what they have already stays with them`
    })
  })

program
  .command('share <project> <email> [role]')
  .description('lets somebody outside its team read a project, or write to it')
  .option('--data <folder>', DATA, USUAL_DATA)
  .action((address: string, email: string, role: string | undefined, options: { data: string }) => {
    change(options.data, state => {
      const { id } = projectNamed(state, address)
      shareProject(state, id, accountNamed(state, email).id, roleNamed(role ?? 'read'))
      return id
    })
  })

program
  .command('interface <folder>')
  .description("publishes the page in a folder as the application's newest interface, and prints its build")
  .option('--data <folder>', DATA, USUAL_DATA)
  .action((folder: string, options: { data: string }) => {
    change(options.data, state => publishInterface(state, folder).build)
  })

program
  .command('retire-interface-key')
  .description('takes back the key that signs interfaces, for a new one, and prints its id')
  .option('--data <folder>', DATA, USUAL_DATA)
  .action((options: { data: string }) => change(options.data, retireInterfaceKey))

// Errors thrown by actions that aren't async arrive here as well, since `parseAsync` turns them
// into a rejection.
program.parseAsync().catch((error: Error) => {
  console.error(error.message)
  // It may listen by now, and nobody would learn where.
  process.exit(1)
})

/** A cloud for tests must not outlive them, however they ended. */
function endWithStarter(): void {
  // Read once at the start, to compare with later: on Unix an orphaned process gets another
  // parent, so a changed `ppid` means that the starter has ended.
  const starter = process.ppid
  // Windows goes on naming a parent that has ended.
  const isGone = () => process.ppid !== starter || !processAlive(starter)
  // Looks once a second. `unref` keeps this timer from holding the process open by itself.
  setInterval(() => isGone() && process.exit(0), 1000).unref()
}

/** Makes one change to the state, all of it or nothing, and prints what it gave. */
function change(data: string, make: (state: CloudState) => string): void {
  const state = openCloudState(data)
  try {
    // Printing comes after the commit, so a credential or code that shows up is one that the state
    // has kept. `immediate` takes the write lock at the start, before `make` reads anything.
    console.log(state.transaction(() => make(state)).immediate())
  } finally {
    state.close()
  }
}

function projectNamed(state: CloudState, name: string): Project {
  // An exact address wins over names. If two projects share the name `notes` and neither has it as
  // its address, both are found, and the error below lists their addresses to choose from.
  const found = projectAt(state, name) ? [projectAt(state, name)!] : projectsCalled(state, name)
  if (found.length === 0) throw new Error(`there is no project at ${name}`)
  if (found.length > 1) throw new Error(`say which: ${found.map(({ address }) => address).join(', ')}`)
  return found[0]!
}

function roleNamed(role: string): 'read' | 'write' {
  // The default is left to the callers, as it differs between them.
  if (role !== 'read' && role !== 'write') throw new Error('the role is read or write')
  return role
}

function accountNamed(state: CloudState, email: string) {
  const account = accountByEmail(state, email)
  if (!account) throw new Error(`there is no account of ${email}`)
  return account
}

function portNumber(value: string): number {
  const port = Number(value)
  // The pattern refuses what `Number` would let through: an empty string would become 0 and `1e3`
  // would become 1000. 65535 passes, 65536 doesn't.
  if (!/^\d+$/.test(value) || port > 65535) throw new InvalidArgumentError('a port is a number up to 65535')
  return port
}
