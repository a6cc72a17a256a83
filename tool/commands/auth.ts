import { existsSync } from 'node:fs'
import type { Command } from 'commander'
import { isMailAddress } from '../../src/base/mail-address.ts'
import { addressFile } from '../../src/install/local-cloud-address.ts'
import { serviceStart, serviceStop } from '../../src/vault/index.ts'
import { projectsNow } from '../../src/vault/projects/projects-file.ts'
import { accountOf, signInWith, signOut } from '../account.ts'
import { advise, answer, refuse, refuseCall, shown } from '../answer.ts'
import { hiddenLine, inputLine } from '../ask-person.ts'
import { joinCloud, leaveCloud, localCredential, usesLocalCloud } from '../local-cloud.ts'

export function auth(command: Command): void {
  command
    .usage('login [email]|join|logout|status [options]')
    .argument('<action>')
    .argument('[email]')
    .option('--name <name>', 'with login: your name, for a new account')
    .addHelpText(
      'after',
      `
"login" asks for a sign-in key of your account page, or reads it from the standard input. The cloud that
\`quarn start\` runs on this computer needs none: there an e-mail address is enough, and a new one makes an account.
"join" asks for the key that somebody gave you to their computer's cloud, and uses that one until you log out.

Example:
  quarn auth login ann@example.com --name Ann`,
    )
    .action(async (action: string, email: string | undefined, { name }: { name?: string }) => {
      if (action === 'login') await (usesLocalCloud() ? loginHere(email, name) : loginWithKey())
      else if (action === 'join') await joinWithKey()
      else if (action === 'status') {
        answer(await accountOf(), account => `signed in as ${shown(account.name)} <${shown(account.email)}>`)
      } else if (action === 'logout') {
        signOut()
        const wasInvited = leaveCloud()
        if (wasInvited) await renewService()
        answer({ ok: true }, () => [
          'signed out on this computer',
          wasInvited ? '`quarn auth join`, with the key of your invitation, signs you in again' : undefined,
        ])
      } else refuseCall(`login, join, logout or status? Not ${shown(action)}`)
    })
}

async function loginHere(given: string | undefined, name: string | undefined): Promise<void> {
  const email = given ?? (await inputLine('Your e-mail address: '))
  if (email === '') return refuseCall('with which e-mail address? Say it: quarn auth login ann@example.com')
  if (!isMailAddress(email)) return refuseCall(`${shown(email)} is no e-mail address`)
  await signIn(await localCredential(name ?? email.split('@', 1)[0]!, email))
}

/** A key is never an argument: those stay in the shell's history, and other people's process lists show them. */
async function loginWithKey(): Promise<void> {
  const key = await hiddenLine('A sign-in key of your account page (it is not shown): ')
  if (key === '') refuse('signing in needs a key of your account page')
  else await signIn(key)
}

const NO_WAY_THERE =
  'the cloud that this key opens does not answer: its computer has to be on, and on another one the ssh line of the invitation has to run'

async function joinWithKey(): Promise<void> {
  const joined = joinCloud((await hiddenLine('The key that you were given (it is not shown): ')).trim())
  if (!joined) return refuse('that is no key of an invitation: copy all of it')
  const keep = async () => {
    joined.keep()
    await renewService()
  }
  await signIn(joined.key, keep, NO_WAY_THERE)
  if (process.exitCode || !existsSync(addressFile()) || !projectsNow().projects.some(({ vaultAt }) => vaultAt)) return
  advise('what you sent to your own cloud gets nothing new meanwhile: `quarn auth logout` takes you back there')
}

/** It asks the cloud that it was started with. */
async function renewService(): Promise<void> {
  const stopped = await serviceStop()
  if (stopped.ok && stopped.stopped) await serviceStart(process.argv[1]!)
}

/** `silent`: what to say where the cloud does not answer. */
async function signIn(credential: string, signedInWith = async () => {}, silent?: string): Promise<void> {
  const signedIn = await signInWith(credential)
  if (signedIn.ok) await signedInWith()
  const isSilent = !signedIn.ok && signedIn.error.includes('cannot be reached')
  answer(
    isSilent && silent ? { ok: false, error: silent } : signedIn,
    ({ name, email }) => `signed in as ${shown(name)} <${shown(email)}>`,
  )
}
