import { Command, InvalidArgumentError } from 'commander'
import { replaceFile } from '../../src/base/replace-file.ts'
import { serveCloud } from './serve.ts'
import { accountByEmail, makeAccount } from './state/accounts.ts'
import { type CloudState, openCloudState } from './state/cloud-state.ts'
import { projectAt, shareProject } from './state/projects.ts'
import { makeEnrollCode } from './state/runners.ts'
import { addMember, BADGES, type Badge, makeTeam, teamById, teamByName } from './state/teams.ts'

const program = new Command('cloud')
  .description('A small cloud on this machine: accounts, teams, shares and the vault')
  .showHelpAfterError()

program
  .command('serve', { isDefault: true })
  .description('serves until it is stopped; the word itself can be left out')
  .requiredOption('--data <folder>', 'where the cloud keeps its state')
  .requiredOption('--env <file>', 'gets the lines that point a process at this cloud, once it listens')
  .option('--port <port>', 'where to listen; else the port of the last time', portNumber)
  .option('--for-tests', 'opens the address that tests steer the cloud by; it stands in the file too')
  .action(async (options: { data: string; env: string; port?: number; forTests?: boolean }) => {
    const running = await serveCloud(options.data, options)
    const lines = Object.entries(running.env).map(([name, value]) => `export ${name}=${value}\n`)
    replaceFile(options.env, lines.join(''))
    console.log(`the cloud listens at ${running.origin}`)
    const end = () => running.close().then(() => process.exit(0))
    for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, end)
    // A program that started it with a channel takes it along when it ends.
    process.once('disconnect', end)
    if (options.forTests) endWithStarter()
  })

program
  .command('account <name> <email>')
  .description('makes an account, or finds the one of this address, and prints a credential of it')
  .requiredOption('--data <folder>')
  .action((name: string, email: string, options: { data: string }) => {
    change(options.data, state => makeAccount(state, name, email).credential)
  })

program
  .command('enroll <email>')
  .description('prints a one-time code that switches on a machine without the application, for actions')
  .requiredOption('--data <folder>')
  .action((email: string, options: { data: string }) => {
    change(options.data, state => makeEnrollCode(state, accountNamed(state, email).id))
  })

program
  .command('team <name> <members...>')
  .description(`makes a team, or adds to it; a member is an e-mail address with its badge, as in ann@x.org:admin`)
  .requiredOption('--data <folder>')
  .action((name: string, members: string[], options: { data: string }) => {
    change(options.data, state => {
      const team = teamByName(state, name) ?? teamById(state, name) ?? makeTeam(state, name)
      for (const member of members) {
        const [email, badge = 'editor'] = member.split(':')
        if (!(BADGES as readonly string[]).includes(badge)) throw new Error(`a badge is one of ${BADGES.join(', ')}`)
        addMember(state, team.id, accountNamed(state, email!).id, badge as Badge)
      }
      return team.id
    })
  })

program
  .command('share <project> <email> [role]')
  .description('lets somebody outside its team read a project, or write to it')
  .requiredOption('--data <folder>')
  .action((address: string, email: string, role: string | undefined, options: { data: string }) => {
    change(options.data, state => {
      const project = projectAt(state, address)
      if (!project) throw new Error(`there is no project at ${address}`)
      if (role !== undefined && role !== 'read' && role !== 'write') throw new Error('the role is read or write')
      shareProject(state, project.id, accountNamed(state, email).id, role ?? 'read')
      return project.id
    })
  })

program.parseAsync().catch((error: Error) => {
  console.error(error.message)
  // It may listen by now, and nobody would learn where.
  process.exit(1)
})

/** A cloud for tests must not outlive them, however they ended. */
function endWithStarter(): void {
  const starter = process.ppid
  setInterval(() => process.ppid !== starter && process.exit(0), 1000).unref()
}

/** Makes one change to the state, all of it or nothing, and prints what it gave. */
function change(data: string, make: (state: CloudState) => string): void {
  const state = openCloudState(data)
  try {
    console.log(state.transaction(() => make(state)).immediate())
  } finally {
    state.close()
  }
}

function accountNamed(state: CloudState, email: string) {
  const account = accountByEmail(state, email)
  if (!account) throw new Error(`there is no account of ${email}`)
  return account
}

function portNumber(value: string): number {
  const port = Number(value)
  if (!/^\d+$/.test(value) || port > 65535) throw new InvalidArgumentError('a port is a number up to 65535')
  return port
}
