import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join, win32 } from 'node:path'
import { promisify } from 'node:util'
import { every } from '../base/every.ts'
import { isFolder } from '../base/files-and-folders.ts'
import { readJsonOr } from '../base/json-file.ts'
import { asFields, recordsWith } from '../base/json-of.ts'
import { replaceFile } from '../base/replace-file.ts'
import { powerShell, powerShellText, systemProgram } from '../base/run-program.ts'
import type { Facts } from '../desktop/desktop.ts'
import { desktopPlatform } from '../install/desktop-platform.ts'
import { identity } from '../install/install-identity.ts'
import { ownCommand, startProgram } from './start-program.ts'

const AT_LOGIN = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'
const CHECK_MS = 300_000
const SUMMON_SHORTCUT_ID = 'summon-velloran'

/** Keys that the person bound to a command of their own. The hotkeys agent holds them, also while we don't run. */
type AdvancedShortcut = {
  id: string
  label?: string
  keys?: string[]
  command?: string
  cwd?: string
  showTerminal?: boolean
  windowLayout?: string
  enabled?: boolean
}

/** Where the application and the hotkeys agent meet. */
export function advancedShortcutsDir(facts: Pick<Facts, 'folder'>): string {
  return join(facts.folder('application data'), identity().appData)
}

export function readAdvancedShortcuts(folder: string): AdvancedShortcut[] {
  const { shortcuts } = asFields(readJsonOr<unknown>(listFile(folder), null))
  return recordsWith<AdvancedShortcut>(shortcuts, 'id').filter(({ id }) => id !== '')
}

/** The commands of a new list that no shortcut of the present one runs in the same folder. */
export function newCommands(folder: string, shortcuts: unknown[]): string[] {
  const known = new Set(readAdvancedShortcuts(folder).map(placedCommand))
  const commands = shortcuts.map(asFields).filter(one => one.command && !known.has(placedCommand(one)))
  return commands.map(({ command }) => String(command))
}

const placedCommand = ({ command, cwd }: { command?: unknown; cwd?: unknown }) => JSON.stringify([command, cwd ?? ''])

/** Writes the list as the page gave it. */
export function writeAdvancedShortcuts(folder: string, shortcuts: unknown[]): void {
  mkdirSync(folder, { recursive: true })
  const text = JSON.stringify({ version: 1, shortcuts }, null, 2)
  replaceFile(listFile(folder), text, { temporary: `${listFile(folder)}.tmp` })
}

const listFile = (folder: string) => join(folder, 'advanced-shortcuts.json')

function isEnabled({ enabled }: AdvancedShortcut): boolean {
  return enabled !== false
}

/** Runs a shortcut's command at once, as the hotkeys agent does. Answers false where none can be run: off Windows. */
export function runAdvancedShortcutNow(shortcut: AdvancedShortcut): boolean {
  const terminal = win32.join(process.env.LOCALAPPDATA ?? '', 'Microsoft\\WindowsApps\\wt.exe')
  const wanted = String(shortcut.cwd ?? '').trim()
  const folder = isFolder(wanted) ? wanted : 'C:\\'
  const line = shortcutLine(shortcut, folder, existsSync(terminal) ? terminal : undefined)
  if (process.platform !== 'win32' || !line) return false
  startProgram(systemProgram('cmd'), ['/d', '/s', '/c', line], {
    cwd: folder,
    windowsVerbatimArguments: true,
    windowsHide: shortcut.showTerminal === false,
  }).catch(() => {})
  return true
}

/** What the command interpreter gets after its switches; nothing for a shortcut without a command. */
export function shortcutLine(shortcut: AdvancedShortcut, folder: string, terminal?: string): string | undefined {
  const command = String(shortcut.command ?? '').trim()
  if (command === '') return undefined
  // The interpreter takes the outermost quotes off, which would else be those of a program's path.
  if (shortcut.showTerminal === false) return `"${command}"`
  if (!terminal) return `start "" cmd /d /s /k "${command}"`
  const place = folder.endsWith('\\') ? `${folder}\\` : folder
  return `start "" "${terminal}" -w -1 -d "${place}" cmd /d /k ${command.replaceAll(';', '\\;')}`
}

/** Looks after the agent for as long as we run. */
export function keepHotkeysAgent(folder: string): void {
  const look = () => void ensureHotkeysAgent(folder).catch(() => {})
  look()
  every(CHECK_MS, look)
}

/** Has the agent run, now and from each login on, for as long as any shortcut wants it. Only on Windows. */
export async function ensureHotkeysAgent(folder: string): Promise<void> {
  if (process.platform !== 'win32') return
  const isWanted = readAdvancedShortcuts(folder).some(isEnabled)
  if (!isWanted) return void (await tried(agentCommands('').leaveLogin))
  const agent = getHotkeysAgentExePath()
  if (!agent) return
  const { joinLogin, look, start } = agentCommands(agent)
  void tried(joinLogin)
  const running = await tried(look)
  if (running?.toLowerCase().includes(identity().hotkeysExe.toLowerCase())) return
  if ((await tried(start)) === undefined) startProgram(agent, [], { windowsHide: true }).catch(() => {})
}

/** Which of them the agent holds, by keys that begin with "adv:". */
export function readAdvancedShortcutStatus(folder: string): Record<string, boolean> {
  const status = asFields(readJsonOr<unknown>(join(folder, 'advanced-shortcuts-status.json'), null))
  const held = Object.entries(status).filter((entry): entry is [string, boolean] => typeof entry[1] === 'boolean')
  return Object.fromEntries(held)
}

type Command = { program: string; args: string[] }

/** What the operating system is asked, in its own tools' words. */
export function agentCommands(agent: string): Record<'joinLogin' | 'leaveLogin' | 'look' | 'start', Command> {
  const { hotkeysRunValue, hotkeysExe } = identity()
  const reg = systemProgram('reg', 'win32')
  const value = ['/v', hotkeysRunValue]
  const line = powerShellText(`"${agent}"`)
  return {
    joinLogin: { program: reg, args: ['add', AT_LOGIN, ...value, '/t', 'REG_SZ', '/d', `"${agent}"`, '/f'] },
    leaveLogin: { program: reg, args: ['delete', AT_LOGIN, ...value, '/f'] },
    look: { program: systemProgram('tasklist', 'win32'), args: ['/fi', `imagename eq ${hotkeysExe}`, '/nh'] },
    // Not as a child of ours, which some programs end together with their parent.
    start: powerShell(
      `Invoke-CimMethod -ClassName Win32_Process -MethodName Create -Arguments @{ CommandLine = ${line} } | Out-Null`,
    ),
  }
}

/** The agent lies beside the search engine's program. */
function getHotkeysAgentExePath(): string | undefined {
  const resources = desktopPlatform()?.resourcesPath ?? ''
  const { engineExe, hotkeysExe } = identity()
  const [engine, agent] = [engineExe, hotkeysExe].map(name => join(resources, 'velloran', name))
  return existsSync(engine!) && existsSync(agent!) ? agent : undefined
}

/** What a command printed; nothing when it failed. */
async function tried({ program, args }: Command): Promise<string | undefined> {
  const done = await promisify(execFile)(program, args, { windowsHide: true }).catch(() => undefined)
  return done?.stdout
}

/**
 * Once in the life of an install, gives the person keys that open Velloran also while it is closed; `changed` is called
 * when the list did. Only on Windows, which has the hotkeys agent.
 */
export function ensureSummonShortcut(
  folder: string,
  facts: Parameters<typeof ownCommand>[0],
  changed: () => void,
  platform = process.platform,
): void {
  if (platform !== 'win32' || existsSync(seededFile(folder))) return
  try {
    const list = readAdvancedShortcuts(folder)
    if (!list.some(({ id }) => id === SUMMON_SHORTCUT_ID)) {
      const summon: AdvancedShortcut = {
        id: SUMMON_SHORTCUT_ID,
        label: 'Open Velloran',
        keys: ['Ctrl', 'Shift', 'Space'],
        command: ownCommand(facts),
        cwd: 'C:\\',
        showTerminal: false,
        windowLayout: 'default',
        enabled: true,
      }
      writeAdvancedShortcuts(folder, [...list, summon])
      console.log('[AdvShortcuts] seeded the Ctrl+Shift+Space open binding')
      changed()
    }
    mkdirSync(folder, { recursive: true })
    writeFileSync(seededFile(folder), new Date().toISOString())
  } catch (error) {
    console.warn(`[AdvShortcuts] summon seed failed: ${(error as Error).message}`)
  }
}

/** Whether the agent opens Velloran on its keys, so that we leave them to it. */
export function isSummonTheAgents(folder: string): boolean {
  if (!getHotkeysAgentExePath()) return false
  const isOurs = ({ id }: AdvancedShortcut) => id === SUMMON_SHORTCUT_ID
  return existsSync(seededFile(folder)) || readAdvancedShortcuts(folder).some(one => isOurs(one) && isEnabled(one))
}

const seededFile = (folder: string) => join(folder, 'summon-shortcut.seeded')
