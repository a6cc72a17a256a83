import { readFileSync } from 'node:fs'
import { chmod, rm, stat, writeFile } from 'node:fs/promises'
import { posix, win32 } from 'node:path'
import { fittedName, foundName, isDeviceName } from '../base/file-names.ts'
import { flushToDisk } from '../base/flush-to-disk.ts'
import { type Links, realOf } from '../base/real-of.ts'
import { type Refused, refused } from '../base/refused.ts'
import { renameOver } from '../base/replace-file.ts'
import { isInFolder, pathKey } from '../install/path-key.ts'
import { PROGRAM_EXT, programExtOf } from './runs-on-open.ts'

/** `root` makes a folder a project, or moves one there. */
export type GuardOp = 'write' | 'move-from' | 'move-to' | 'trash' | 'mkdir' | 'root'
export type GuardStep = { op: GuardOp; path: string }
/** The operations that the person may be asked about. */
export type AskedOp = Exclude<GuardOp, 'mkdir'>

type GuardEnv = {
  platform: NodeJS.Platform
  home: string
  /** The Windows folders of these names. */
  appData?: string | undefined
  programData?: string | undefined
  /** Where work needs no question: projects, and folders that the person opened. */
  roots: string[]
  /** The application's own folders. */
  protectedDirs: string[]
  /** The person's notes, which lie among the application's own files. */
  notes?: string
}

export type GuardDeps = {
  env: GuardEnv
  links?: Links
  /** What the person agreed to in this run and would again; the guard adds to it. */
  agreed: Set<string>
}

/** A step that is made only with a yes, which counts for nothing else at that place. */
export type AskedStep = { op: AskedOp; real: string }

type WriteVerdict = { kind: 'refuse'; why: string } | { kind: 'silent'; real: string } | ({ kind: 'ask' } & AskedStep)

/** Those of the steps that the person must agree to first, or why one of them is made by nobody. */
export function stepsToAsk(steps: GuardStep[], deps: GuardDeps): { ok: true; asked: AskedStep[] } | Refused {
  const verdicts = steps.map(({ op, path }) => verdict(op, path, deps.env, deps.links))
  for (const one of verdicts) if (one.kind === 'refuse') return refused(one.why)
  const asked = verdicts.filter(one => one.kind === 'ask').filter(one => !deps.agreed.has(keyOf(one, deps.env)))
  return { ok: true, asked: asked.map(({ op, real }) => ({ op, real })) }
}

const CHANGED = 'the place this file stands changed while you were asked'

/**
 * Does something whose steps the person agreed to. They are judged anew: a folder that was exchanged meanwhile leads
 * elsewhere. Nothing can exchange one between that and the deed.
 */
export async function whenAgreed<Done>(
  steps: GuardStep[],
  agreed: AskedStep[],
  deps: GuardDeps,
  act: () => Done,
): Promise<Awaited<Done> | Refused> {
  const still = stepsToAsk(steps, deps)
  if (!still.ok) return still
  const isNew = ({ op, real }: AskedStep) => !agreed.some(one => one.op === op && one.real === real)
  const other = still.asked.find(isNew)
  if (other)
    return refused(other.op === 'write' ? `not saved: ${CHANGED}; save again` : `not done: ${CHANGED}; try again`)
  for (const step of agreed) if (isNoNews(step)) deps.agreed.add(keyOf(step, deps.env))
  return await act()
}

/** Whether the same once more takes nothing from the person. What programs obey is shown each time. */
function isNoNews({ op, real }: AskedStep): boolean {
  return (op === 'write' || op === 'root') && !steersPrograms(real)
}

const keyOf = ({ op, real }: AskedStep, { platform }: GuardEnv) => `${op} ${pathKey(real, platform)}`

/** They take along all that a folder holds. */
const MOVES: ReadonlySet<GuardOp> = new Set(['move-from', 'move-to', 'trash'])

/** Whether a step is refused, done without a word, or asked about first. */
export function verdict(op: GuardOp, path: string, env: GuardEnv, links?: Links): WriteVerdict {
  const { platform } = env
  const refuse = (why: string): WriteVerdict => ({ kind: 'refuse', why: `refused: ${why}` })
  const bad = badName(path, platform)
  if (bad) return refuse(bad)
  const real = realOf(path, links, platform)
  const placeOf = (folder: string) => realOf(folder, links, platform)
  const isIn = (folders: string[]) => folders.filter(Boolean).some(one => isInFolder(real, placeOf(one), platform))
  const holds = (folders: string[]) => folders.filter(Boolean).some(one => isInFolder(placeOf(one), real, platform))

  // A folder that is moved to where `.config` was may bring a start place along.
  const starting = startPlaces(env)
  if (isIn(starting) || (op === 'move-to' && holds(starting))) {
    return refuse('that is a place that starts programs (a Startup folder, a launch agent, a shell profile)')
  }
  if (env.notes && isIn([env.notes])) return { kind: 'silent', real }
  if (isIn(env.protectedDirs) || (MOVES.has(op) && holds(env.protectedDirs))) {
    return refuse("that is the app's own files (its data or its install folder), the main process's alone")
  }
  // `mkdir` has no question, and a folder alone makes nothing run.
  if (isIn(env.roots))
    return op !== 'mkdir' && steersPrograms(real) ? { kind: 'ask', op, real } : { kind: 'silent', real }
  if (op === 'mkdir') return refuse('a folder is made only inside a project or a folder you opened')
  if ((op === 'write' || op === 'move-to') && PROGRAM_EXT.has(programExtOf(real, platform))) {
    return refuse(
      'a program or script outside your projects and the folders you opened (open its folder first to edit it there)',
    )
  }
  return { kind: 'ask', op, real }
}

/**
 * Whether a path leads into what Git, Mercurial or Subversion keep, or AI agents, which all run commands that stand there, or into
 * a project's own history, where notes tell what is to be moved where.
 */
export function steersPrograms(real: string): boolean {
  // Some systems find them under other names, too.
  const path = real.split(/[\\/]/).map(foundName).join('/')
  return VERSION_STORE.test(path) || AGENTS_OWN.test(path)
}

const VERSION_STORE = /\/\.(?:git|hg|svn|quarn|kelm)(?:\/|$)/
/** The texts in there only tell them something. */
const AGENTS_OWN =
  /\/\.(?:claude|codex|copilot|cursor|factory|gemini|husky|junie|kiro|opencode|qwen|trae|windsurf)(?:\/(?!.*\.(?:mdc?|txt)$)|$)/

/** Why a name is refused wherever it leads, or nothing. */
function badName(path: unknown, platform: NodeJS.Platform): string | undefined {
  if (typeof path !== 'string' || path.trim() === '') return 'no path named'
  if (path.includes('\0')) return 'a path with a null in it'
  if (platform !== 'win32') return undefined
  if (/^[\\/]{2}[.?][\\/]/.test(path)) return 'a device path'
  if (path.replace(/^[a-z]:/i, '').includes(':')) return 'a stream after a colon'
  if (path.split(/[\\/]/).some(isDeviceName)) return 'a reserved device name'
  return undefined
}

const SHELL_PROFILES = [
  '.bashrc',
  '.bash_profile',
  '.bash_login',
  '.bash_logout',
  '.profile',
  '.zshrc',
  '.zprofile',
  '.zshenv',
  '.zlogin',
  '.config/fish/config.fish',
]

/** Folders and files whose content the system or a shell runs by itself. */
function startPlaces({ platform, home, appData, programData }: GuardEnv): string[] {
  if (platform === 'win32') {
    const menu = 'Microsoft\\Windows\\Start Menu\\Programs'
    return [
      ...(appData ? [win32.join(appData, menu, 'Startup')] : []),
      ...(programData ? [win32.join(programData, menu, 'StartUp')] : []),
      win32.join(home, 'Documents\\WindowsPowerShell'),
      win32.join(home, 'Documents\\PowerShell'),
    ]
  }
  const atHome = (names: string[]) => names.map(name => posix.join(home, name))
  if (platform === 'darwin') {
    const system = ['/Library/LaunchAgents', '/Library/LaunchDaemons', '/Library/StartupItems']
    return [...atHome(['Library/LaunchAgents', ...SHELL_PROFILES]), ...system]
  }
  const system = ['/etc/xdg/autostart', '/etc/profile.d', '/etc/init.d', '/etc/systemd']
  return [...atHome(['.config/autostart', '.config/systemd', ...SHELL_PROFILES]), ...system]
}

let savedAt = 0

/**
 * Saves a text at the place that the guard has judged just now, with the rights that the file had there. With `was`, it only
 * takes the place of that text.
 */
export async function replaceText(
  path: string,
  text: string,
  { env: { platform }, links }: Pick<GuardDeps, 'env' | 'links'>,
  was?: string,
): Promise<{ ok: true } | Refused> {
  const file = realOf(path, links, platform)
  const { basename, dirname, join } = platform === 'win32' ? win32 : posix
  // Two saves of one moment need two names.
  savedAt = Math.max(Date.now(), savedAt + 1)
  const mark = `.velloran-save-${process.pid}-${savedAt.toString(36)}`
  const beside = join(dirname(file), fittedName(`.${basename(file)}`, mark))
  try {
    const old = await stat(file).catch(() => undefined)
    if (old && !old.isFile()) return refused('not saved: that is not a file')
    await writeFile(beside, text, { flag: 'wx', mode: old?.mode })
    if (old) await chmod(beside, old.mode & 0o7777)
    await flushToDisk([beside])
    if (realOf(dirname(file), undefined, platform) !== dirname(file))
      throw new Error('its folder was exchanged meanwhile; save again')
    // The disk took its time until now, in which another program may have written.
    if (was !== undefined && readFileSync(file, 'utf8') !== was)
      throw new Error('the file was changed meanwhile. Look at it once more')
    renameOver(beside, file)
    return { ok: true }
  } catch (error) {
    await rm(beside, { force: true }).catch(() => {})
    return refused(`not saved: ${(error as Error).message}`)
  }
}
