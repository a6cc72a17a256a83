import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { paced } from '../../base/pace.ts'
import { type Ended, powerShellText as quoted, systemProgram } from '../../base/run-program.ts'
import { desktopPlatform } from '../../install/desktop-platform.ts'
import { engineArgs, identity } from '../../install/install-identity.ts'
import { launchElevated } from './elevated.ts'
import { surroundings } from './surroundings.ts'

type ServiceState = 'installed' | 'absent' | 'unknown'

const NO_SUCH_SERVICE = 1060
const AFTER_STOP_MS = 1000

/** Whether Windows knows the search service. In doubt it does, or it would be installed over again. */
export async function isVornideServiceInstalled(): Promise<boolean> {
  return (await serviceState()) !== 'absent'
}

async function serviceState(): Promise<ServiceState> {
  const { status, out, errors } = await control('query', 5000)
  return serviceStateFrom({ status, output: out + errors })
}

export function serviceStateFrom({ status, output }: { status?: number; output: string }): ServiceState {
  if (status === 0) return 'installed'
  return status === NO_SUCH_SERVICE || new RegExp(`\\b${NO_SUCH_SERVICE}\\b`).test(output) ? 'absent' : 'unknown'
}

async function isVornideServiceRunning(): Promise<boolean> {
  return (await control('query', 5000)).out.includes('RUNNING')
}

/** The program that the service runs, or null when Windows names none of ours. */
export async function getVornideServiceExePath(): Promise<string | null> {
  const { status, out } = await control('qc', 5000)
  const line = status === 0 ? /^.*BINARY_PATH_NAME.*$/m.exec(out)?.[0] : undefined
  const program = line && new RegExp(`[^"]*${identity().engineData}[^"]*?\\.exe`, 'i').exec(line.replace(/^[^:]*:/, ''))
  return program ? program[0].trim() : null
}

/** Earlier versions ran the search program as a scheduled task. */
export async function isLegacyTaskInstalled(): Promise<boolean> {
  return (await windows('schtasks', ['/Query', '/TN', identity().service, '/NH'], 5000)).status === 0
}

export async function isVornideProcessRunning(): Promise<boolean> {
  return (await engineProcess())?.includes(identity().engineExe) ?? false
}

/** What the process list says of the search program; nothing when it could not be asked. */
export async function engineProcess(): Promise<string | undefined> {
  const words = ['/FI', `IMAGENAME eq ${identity().engineExe}`, '/FO', 'CSV', '/NH']
  const { status, out } = await windows('tasklist', words, 3000)
  return status === 0 ? out.trim() : undefined
}

export async function startVornideService(): Promise<boolean> {
  return (await isVornideServiceRunning()) || (await control('start', 5000)).status === 0
}

export async function stopVornideService(): Promise<void> {
  const { failure } = await control('stop', 10_000)
  if (failure === undefined) await pause(paced(AFTER_STOP_MS))
}

function control(verb: string, limitMs: number): Promise<Ended> {
  return windows('sc', [verb, identity().service], limitMs)
}

function windows(name: string, args: string[], limitMs: number): Promise<Ended> {
  return surroundings().run({ program: systemProgram(name, 'win32'), args }, limitMs)
}

const LIMIT_MS = 120_000

/**
 * Registers the search program as a service of Windows, in place of an earlier one; the person is asked once. The drive is
 * the one that it indexes first.
 */
export async function installVornideService(program: string, drive: string, cachePath: string): Promise<boolean> {
  console.log('[Vornide] Installing Windows Service (one-time UAC)...')
  const { status, failure } = await launchElevated(installScript(program, drive, cachePath), LIMIT_MS)
  // Whatever the script came to: what counts is what Windows knows now. One that never began left an earlier service.
  const installed = failure === undefined && (await isVornideServiceInstalled())
  console.log(`[Vornide] Service install ${installed ? 'succeeded' : 'failed'} (${failure ?? `exit ${status}`})`)
  return installed
}

export function getServiceCachePath(): string {
  return `C:\\ProgramData\\${identity().engineData}\\vornide.cache`
}

export function installScript(program: string, drive: string, cachePath: string): string {
  const { service, engineData } = identity()
  const name = quoted(service)
  const data = `C:\\ProgramData\\${engineData}`
  // Windows PowerShell hands double quotes on to a program only with a backslash before them.
  const line = `\\"${program}\\" ${drive} --pipe --service --cache \\"${cachePath}\\"${engineArgs()}`
  const exclude = (folder: string) => `try { Add-MpPreference -ExclusionPath ${folder} } catch {}`
  return [
    `schtasks.exe /Delete /TN ${name} /F 2>&1 | Out-Null`,
    `$id = (Get-CimInstance Win32_Service | Where-Object { $_.Name -eq ${name} }).ProcessId`,
    `sc.exe stop ${name} | Out-Null`,
    'if ($id) { Wait-Process -Id $id -Timeout 20 -ErrorAction SilentlyContinue; Stop-Process -Id $id -Force -ErrorAction SilentlyContinue }',
    `sc.exe delete ${name} | Out-Null`,
    `for ($i = 0; $i -lt 50 -and (Get-Service ${name} -ErrorAction SilentlyContinue); $i++) { Start-Sleep -Milliseconds 400 }`,
    `for ($i = 0; $i -lt 15; $i++) { sc.exe create ${name} type= own start= auto binPath= ${quoted(line)}; if ($LASTEXITCODE -eq 0) { break }; Start-Sleep -Seconds 1 }`,
    `sc.exe description ${name} 'Velloran Files search indexing service'`,
    `sc.exe failure ${name} reset= 86400 actions= restart/5000/restart/10000/restart/30000`,
    `sc.exe start ${name}`,
    exclude(quoted(data)),
    exclude(`(Join-Path $env:SystemRoot ${quoted(`System32\\config\\systemprofile\\AppData\\Local\\${engineData}`)})`),
  ].join('; ')
}

/** The search service's program as it came with the application, or null. A development run may name another one. */
export function getVornideExePath(): string | null {
  const platform = desktopPlatform()
  const named = platform?.isPackaged ? '' : (process.env.VELLORAN_VORNIDE_EXE ?? '').trim()
  const shipped = platform ? join(platform.resourcesPath, 'velloran', identity().engineExe) : ''
  return [named, shipped].find(path => path !== '' && existsSync(path)) ?? null
}
