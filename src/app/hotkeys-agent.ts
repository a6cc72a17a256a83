import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { every } from '../base/every.ts'
import { powerShell, powerShellText } from '../base/power-shell.ts'
import { systemProgram } from '../base/system-program.ts'
import { desktopPlatform } from '../install/desktop-platform.ts'
import { identity } from '../install/install-identity.ts'
import { isEnabled, readAdvancedShortcuts } from './command-shortcuts.ts'
import { startProgram } from './start-program.ts'

const AT_LOGIN = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'

type Command = { program: string; args: string[] }

const CHECK_MS = 300_000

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
export function getHotkeysAgentExePath(): string | undefined {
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
