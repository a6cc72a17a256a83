import { createInterface } from 'node:readline/promises'
import type { Command } from 'commander'
import { advise, answer, refuse, shown } from '../answer.ts'
import { localCredential, usesLocalCloud } from '../local-cloud.ts'
import { accountOf, signInWith, signOut } from '../sign-in.ts'

export function auth(command: Command): void {
  command
    .usage('login [email]|logout|status [options]')
    .argument('<action>')
    .argument('[email]')
    .option('--name <name>', 'with login: your name, for a new account')
    .addHelpText(
      'after',
      `
"login" asks for a sign-in key of your account page, or reads it from the standard input. The cloud that
\`quarn start\` runs on this computer needs none: there an e-mail address is enough, and a new one makes an account.

Example:
  quarn auth login ann@example.com --name Ann`,
    )
    .action(async (action: string, email: string | undefined, { name }: { name?: string }) => {
      if (action === 'login') await login(email, name)
      else if (action === 'status') await status()
      else if (action === 'logout') {
        signOut()
        answer({ ok: true }, () => 'signed out on this computer')
      } else refuse(`login, logout or status? Not ${shown(action)}`)
    })
}

async function login(given: string | undefined, name: string | undefined): Promise<void> {
  const local = usesLocalCloud()
  const said = given ?? (await asked(local ? 'Your e-mail address: ' : 'A sign-in key of your account page: '))
  if (said === '') return refuse(local ? 'which e-mail address?' : 'signing in needs a key of your account page')
  if (local && !/^[^\s@<>]+@[^\s@<>]+$/.test(said)) return refuse(`${shown(said)} is no e-mail address`)
  const credential = local ? localCredential(name ?? said.split('@', 1)[0]!, said) : said
  const signedIn = await signInWith(credential)
  answer(signedIn, done => `signed in as ${shown(done.name)} <${shown(done.email)}>`)
  if (!signedIn.ok && local) advise('  the cloud on this machine runs with: quarn start')
}

async function asked(question: string): Promise<string> {
  const terminal = createInterface({ input: process.stdin, output: process.stderr })
  if (process.stdin.isTTY) {
    const said = await terminal.question(question)
    terminal.close()
    return said.trim()
  }
  for await (const line of terminal) return line.trim()
  return ''
}

async function status(): Promise<void> {
  const account = await accountOf()
  answer(account, ({ name, email }) => `signed in as ${shown(name)} <${shown(email)}>`)
}
