import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type Command, Option } from 'commander'
import { nameOfAuthor } from '../../src/base/author-line.ts'
import { endTogether } from '../../src/base/end-together.ts'
import { LockNotHad, withHeldFileLock } from '../../src/base/file-lock.ts'
import { addressHere, HERE } from '../../src/base/mail-address.ts'
import { plainLine } from '../../src/base/plain-text.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import { userName } from '../../src/base/user-name.ts'
import { identity } from '../../src/install/install-identity.ts'
import { LOCAL_CLOUD } from '../../src/install/local-cloud-address.ts'
import { realPlace } from '../../src/install/path-key.ts'
import { startEnvironment } from '../../src/install/start-environment.ts'
import { restartAtOtherCloud } from '../../src/main/restart-at-other-cloud.ts'
import { NO_WINDOW } from '../../src/main/without-window.ts'
import { currentShareCredential } from '../../src/vault/cloud/credential.ts'
import { isDevelopmentBuild } from '../../src/vault/cloud/origins.ts'
import { saved } from '../../src/vault/copy/saves/one-save.ts'
import { vaultDir } from '../../src/vault/engine/vault-paths.ts'
import { checkSignIn, linkToService, resumeProjects, stopVault, whoAmI } from '../../src/vault/index.ts'
import { projectOf, projectsNow, recordAt } from '../../src/vault/projects/projects-file.ts'
import { hasStrangeHistory } from '../../src/vault/projects/strange-history.ts'
import { forgetCaller } from '../../src/vault/service/call-environment.ts'
import { autostartScript } from '../../src/vault/service/service-start.ts'
import { runtime } from '../../src/vault/turns/runtime.ts'
import { signedInAs, signInWith } from '../account.ts'
import { advise, answer, count, projectShown, refuse, shown } from '../answer.ts'
import { unsavableWords } from '../left-out-words.ts'
import { cloudAddresses, keepLocalCloud, localCredential, pointAnew, usesLocalCloud } from '../local-cloud.ts'
import { whenStopped } from '../when-stopped.ts'
import { makeProject } from './init.ts'

/** `inPlace`: for an earlier one, which starts it again when it ends so. */
type Asked = { window?: true; openPath?: string; inPlace?: true }

export function start(command: Command): void {
  command
    .argument('[folder]', 'becomes a project, too')
    .addHelpText('after', '\nExample:\n  quarn start ~/plans')
    .addOption(new Option('--window').hideHelp())
    .addOption(new Option('--open-path <path>').hideHelp())
    .addOption(new Option('--in-place').hideHelp())
    .action(async (given: string | undefined, { window, openPath, inPlace }: Asked) => {
      await startOwnCloud().catch(goOnWithout)
      // Menus and links of the system start it, too, with what the window is to show.
      const link = given?.startsWith(`${identity().protocol}://`) ? [given] : []
      const folder = link.length > 0 ? undefined : given
      const made = folder === undefined ? undefined : await takeFolder(realPlace(folder))
      if (made && !made.ok) return refuse(made.error)
      if (window && (await runWithWindow(openPath ? [`--open-path=${openPath}`] : link))) return
      mkdirSync(vaultDir(), { recursive: true })
      try {
        const isElsewhere = await withHeldFileLock(join(vaultDir(), 'start'), untilStopped, 0)
        if (isElsewhere && inPlace) process.exitCode = AGAIN
        else if (isElsewhere) await goOnElsewhere()
      } catch (error) {
        if (!(error instanceof LockNotHad)) throw error
        refuse('`quarn start` runs already in another terminal, and watches every project')
      }
    })
}

/** A new person gets an account of the cloud on this machine, and so does one whose account went with an earlier cloud. */
async function startOwnCloud(): Promise<void> {
  if (!usesLocalCloud()) return
  await keepLocalCloud()
  const email = signedInAs()
  // Who was invited to somebody else's cloud is unknown here, too, and stays signed in there.
  const isElsewhere = currentShareCredential() !== '' && !email.endsWith(HERE)
  if (isElsewhere || (await checkSignIn())) return
  const own = addressHere()
  const isOther = email.endsWith(HERE) && email !== own
  const name = isOther ? email.slice(0, -HERE.length) : (userName() ?? 'someone')
  const signedIn = await signInWith(await localCredential(name, isOther ? email : own))
  if (!signedIn.ok) throw new Error(`the new account cannot be used: ${signedIn.error}`)
}

/** All but sending and getting works without a cloud. */
function goOnWithout({ message }: Error): void {
  advise(`${message}; everything else goes on, and it is tried again`)
}

async function takeFolder(path: string): Promise<{ ok: true } | { ok: false; error: string }> {
  if (!existsSync(path)) {
    return { ok: false, error: `there is no folder ${shown(path)}: \`quarn init ${shellWord(path)}\` makes a new one` }
  }
  if (hasStrangeHistory(path)) {
    const how = `\`quarn init ${shellWord(path)}\` takes it up`
    return { ok: false, error: `${shown(path)} brings a history that was made elsewhere: ${how}` }
  }
  return projectOf(projectsNow(), path) ? { ok: true } : makeProject(path)
}

/** Built programs lie three folders deep in a checkout. */
const APPLICATION = join(import.meta.dirname, '../../../bin/velloran.cjs')
/** With this it ends to be started again. */
const AGAIN = 75

/**
 * Runs the application of this checkout until somebody ends it, with words of its own at first. Answers false where it
 * can't have a window.
 */
async function runWithWindow(words: string[]): Promise<boolean> {
  let code = await runApplication(words)
  while (code === AGAIN) {
    await pointAnew()
    await startOwnCloud().catch(goOnWithout)
    code = await runApplication([])
  }
  return code !== NO_WINDOW
}

const runApplication = (words: string[]): Promise<number | null> =>
  runHere([APPLICATION, ...words], {
    VELLORAN_LOCAL_UI: '1',
    ...startEnvironment(),
    ...cloudAddresses(),
    VELLORAN_STARTER: `${process.pid}`,
    VELLORAN_NODE: process.execPath,
    VELLORAN_AGAIN: `${AGAIN}`,
  })

/** Runs a program in this one's place, until it ends or is to be started again. */
async function runHere(words: string[], env: NodeJS.ProcessEnv): Promise<number | null> {
  const running = spawn(process.execPath, words, { stdio: 'inherit', env })
  const leaveOff = endTogether(running)
  const [code] = await once(running, 'exit')
  leaveOff()
  return code
}

/** A process asks the cloud that it began with: another one goes on, and this one keeps the cloud that it runs for others. */
async function goOnElsewhere(): Promise<void> {
  stopVault()
  while ((await runHere([process.argv[1]!, 'start', '--in-place'], startEnvironment())) === AGAIN);
}

/** Answers whether it ends since this person was let into another cloud, or has left it. */
async function untilStopped(): Promise<boolean> {
  forgetCaller()
  // In a checkout, no other folder knows it by its name.
  const file = process.platform === 'win32' ? 'quarn.cmd' : 'quarn'
  const tool = isDevelopmentBuild() ? shellWord(join(dirname(LOCAL_CLOUD), file)) : 'quarn'
  // The background service hears the projects' news for every process; without one this process does.
  linkToService(autostartScript())
  await resumeProjects({ all: true })
  const stopTelling = tellSaves()
  const { projects } = projectsNow()
  answer({ ok: true, projects }, () => [
    projects.length > 0
      ? `watching ${count(projects.length, 'project')}; each is saved once you have changed nothing for a while (\`quarn config quiet-time\`):`
      : `no project yet: \`${tool} init <folder>\`, in another terminal, makes one`,
    ...projects.map(({ name, path }) => `  ${projectShown(name)}  ${shown(path)}`),
    usesLocalCloud()
      ? `your cloud runs on this computer, and you are ${shown(nameOfAuthor(whoAmI()))} there`
      : undefined,
    projects[0] ? `next, in another terminal: ${tool} log ${shellWord(projects[0].name)}` : undefined,
    'Ctrl+C ends it',
  ])
  const isElsewhere = await new Promise<boolean>(end => {
    whenStopped(() => end(false))
    restartAtOtherCloud(() => end(true))
  })
  stopTelling()
  return isElsewhere
}

const LOOK_MS = 2000

/** Tells each save that projects make by themselves, and what keeps them from it. Answers what ends it. */
function tellSaves(): () => void {
  tellTroubles()
  const timer = setInterval(tellTroubles, LOOK_MS)
  const unheard = saved.on((root, number) => tell(recordAt(root)?.name, number ? `saved #${number}` : 'saved'))
  return () => {
    clearInterval(timer)
    unheard()
  }
}

const told = new Map<string, string>()

/** Says once what keeps a project, or some file of it, from being saved or sent. */
function tellTroubles(): void {
  for (const { path, name } of projectsNow().projects) {
    const { status, detail = '', unsavable } = runtime.get(path) ?? { status: 'ready' }
    const trouble = status === 'error' || status === 'conflict' ? detail : (unsavableWords(unsavable) ?? '')
    if (trouble !== '' && trouble !== told.get(path)) tell(name, trouble)
    told.set(path, trouble)
  }
}

function tell(name = 'a project', what: string): void {
  console.log(`${new Date().toTimeString().slice(0, 5)}  ${projectShown(name)}: ${plainLine(what)}`)
}
