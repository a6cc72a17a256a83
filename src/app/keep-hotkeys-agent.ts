import { execFile } from 'node:child_process'
import { existsSync, linkSync, mkdirSync } from 'node:fs'
import { copyFile, rename } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { every } from '../base/every.ts'
import { powerShell, powerShellText, systemProgram } from '../base/run-program.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { identity } from '../install/install-identity.ts'
import { resourcesFolder } from '../install/resources-folder.ts'
import { needsRunAsScript } from '../install/run-as-script.ts'
import { isEnabled, readAdvancedShortcuts } from './command-shortcuts.ts'
import { startProgram } from './start-program.ts'

const AT_LOGIN = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'
const CHECK_MS = 300_000
/** Built programs lie three folders deep. */
const SCRIPT = join(import.meta.dirname, '../../../dist/hotkeys/program/hotkeys-agent.js')

/** Looks after the agent for as long as we run. */
export function keepHotkeysAgent(folder: string): void {
  const look = () => void ensureHotkeysAgent(folder).catch(() => {})
  look()
  every(CHECK_MS, look)
}

/** Has the agent run, now and from each login on, for as long as any shortcut wants it. Only on Windows. */
export async function ensureHotkeysAgent(folder: string): Promise<void> {
  // A window that nobody sees is a trial's, which leaves the person's login alone.
  if (process.platform !== 'win32' || process.env.VELLORAN_UNSEEN === '1') return
  const isWanted = readAdvancedShortcuts(folder).some(isEnabled)
  if (!isWanted) return void (await tried(agentCommands('').leaveLogin))
  const agent = getHotkeysAgentExePath() ?? (await placeAgent().catch(() => undefined))
  if (!agent) return
  const { words, joinLogin, look, start } = agentCommands(agent)
  void tried(joinLogin)
  const running = await tried(look)
  if (running?.toLowerCase().includes(identity().hotkeysExe.toLowerCase())) return
  if ((await tried(start)) === undefined) startProgram(words[0]!, words.slice(1), { windowsHide: true }).catch(() => {})
}

type Command = { program: string; args: string[] }

/** What the operating system is asked, in its own tools' words, and the agent's line in its words. It has no console. */
export function agentCommands(agent: string, script = SCRIPT) {
  const { hotkeysRunValue, hotkeysExe } = identity()
  const reg = systemProgram('reg', 'win32')
  const value = ['/v', hotkeysRunValue]
  const words = [systemProgram('conhost', 'win32'), '--headless', agent, script]
  const line = words.map(word => (word === '--headless' ? word : `"${word}"`)).join(' ')
  return {
    words,
    joinLogin: { program: reg, args: ['add', AT_LOGIN, ...value, '/t', 'REG_SZ', '/d', line, '/f'] },
    leaveLogin: { program: reg, args: ['delete', AT_LOGIN, ...value, '/f'] },
    look: { program: systemProgram('tasklist', 'win32'), args: ['/fi', `imagename eq ${hotkeysExe}`, '/nh'] },
    // Not as a child of ours, which some programs end together with their parent.
    start: powerShell(
      `Invoke-CimMethod -ClassName Win32_Process -MethodName Create -Arguments @{ CommandLine = ${powerShellText(line)} } | Out-Null`,
    ),
  }
}

/** The program that runs the agent's script: Node.js under a name by which Windows can tell whether it runs. */
export function getHotkeysAgentExePath(): string | undefined {
  return [join(resourcesFolder(), 'velloran', identity().hotkeysExe), ownAgent()].find(existsSync)
}

/** A checkout brings none, and gives the name to the Node.js that it runs in. */
async function placeAgent(): Promise<string | undefined> {
  if (needsRunAsScript()) return undefined
  const agent = ownAgent()
  mkdirSync(dirname(agent), { recursive: true })
  try {
    linkSync(process.execPath, agent)
  } catch {
    // Whoever may not change a program may not give it names either.
    await copyFile(process.execPath, `${agent}.new`)
    await rename(`${agent}.new`, agent)
  }
  return agent
}

const ownAgent = () => join(getBaseDataDir(), 'bin', identity().hotkeysExe)

/** What a command printed; nothing when it failed. */
async function tried({ program, args }: Command): Promise<string | undefined> {
  const done = await promisify(execFile)(program, args, { windowsHide: true }).catch(() => undefined)
  return done?.stdout
}
