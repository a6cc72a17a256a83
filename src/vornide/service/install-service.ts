import { powerShellText as quoted } from '../../base/power-shell.ts'
import { engineArgs, identity } from '../../install/install-identity.ts'
import { launchElevated } from './elevated.ts'
import { isVornideServiceInstalled } from './service-control.ts'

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
