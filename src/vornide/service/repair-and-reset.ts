import { powerShellText as quoted } from '../../base/run-program.ts'
import { identity } from '../../install/install-identity.ts'
import { type ElevatedRun, FILES_LEFT, NOT_RUNNING, runElevatedPowerShell } from './elevated.ts'

/** Has the search service build its index of texts anew. */
export const repairSearchEngine = () => maintain('repair', repairScript())

/** Has it forget all that it knows, and begin again. */
export const resetSearchEngine = () => maintain('reset', resetScript())

async function maintain(what: string, script: string): Promise<ElevatedRun> {
  console.log(`[Repair] IPC vornide:${what} invoked`)
  const run = await runElevatedPowerShell(script)
  console.log(`[Repair] vornide:${what} result:`, run)
  return run
}

/** Has the service forget what stands in files. */
function repairScript(): string {
  return script([
    'Stop-Engine',
    'foreach ($path in "$data\\hobnarl", "$system\\Local\\$name\\hobnarl") { Remove-Whole $path }',
    'Start-Engine',
  ])
}

/** Has the service forget everything. Its data folder must be there when it starts. */
function resetScript(): string {
  return script([
    'Stop-Engine',
    'foreach ($path in $data, "$system\\Local\\$name") { Remove-Whole $path }',
    'New-Item -ItemType Directory -Force $data | Out-Null',
    'Start-Engine',
  ])
}

/**
 * Has the service search other folders: both its indexes go, and it reads the disk anew. The scope is taken from a
 * file, since a command has no room for it, and only as we wrote it. `apply-scope.log` tells of the last run.
 */
export function buildApplyScopeScript(file: string, sha256: string): string {
  return script([
    'New-Item -ItemType Directory -Force $data | Out-Null',
    'Set-Content "$data\\apply-scope.log" "[apply-scope] START"',
    '$logs = $true',
    `$bytes = [IO.File]::ReadAllBytes(${quoted(file)})`,
    '$hash = [BitConverter]::ToString([Security.Cryptography.SHA256]::Create().ComputeHash($bytes)) -replace "-"',
    `if ($hash -ne ${quoted(sha256)}) { Log "the scope is not as it was written"; exit ${FILES_LEFT} }`,
    '[IO.File]::WriteAllBytes("$data\\scope.json", $bytes)',
    'Log ("wrote scope.json: " + [Text.Encoding]::UTF8.GetString($bytes))',
    'Stop-Engine',
    '$index = "$data\\vornide.cache", "$data\\trigram.bin"',
    'foreach ($path in @("$data\\hobnarl", "$system\\Local\\$name\\hobnarl", "$system\\Roaming\\$name\\hobnarl") + $index) { Remove-Whole $path }',
    // On its way out the old process may have written its index once more.
    'if ((Test-Path $index) -contains $true) { Log "WARN cache reappeared after wipe - killing + re-deleting"; Stop-Process -Name $engine -Force; Start-Sleep -Milliseconds 500; $index | ForEach-Object { Remove-Whole $_ } }',
    '$state = $index | ForEach-Object { (Split-Path $_ -Leaf) + " " + $(if (Test-Path $_) { "PRESENT!!" } else { "gone" }) }',
    'Log ("verify wipe: " + ($state -join " | "))',
    'Start-Engine',
    'Log "[apply-scope] DONE"',
  ])
}

/** The steps with what they share. A script ends with 0 only when all is deleted and the service runs again. */
function script(steps: string[]): string {
  const { service, engineData, engineExe } = identity()
  return [
    "$ErrorActionPreference = 'SilentlyContinue'",
    `$service = ${quoted(service)}`,
    `$name = ${quoted(engineData)}`,
    `$engine = ${quoted(engineExe.replace(/\.exe$/i, ''))}`,
    '$data = "$env:ProgramData\\$name"',
    '$system = "$env:SystemRoot\\System32\\config\\systemprofile\\AppData"',
    '$left = @{}',
    'function Log($text) { if ($logs) { Add-Content "$data\\apply-scope.log" ("[" + (Get-Date -Format "yyyy-MM-dd HH:mm:ss") + "] " + $text) } }',
    'function Ask-Service { ((sc.exe query $service) -join " ") -replace "\\s+", " " }',
    'function Remove-Whole($path) { if (Test-Path $path) { Remove-Item -Recurse -Force $path; if (Test-Path $path) { $left[$path] = 1 } else { $left.Remove($path); Log "wiped $path" } } }',
    // The kill follows the stop, or the old index might be saved after it was deleted.
    `function Stop-Engine {
  Log "stop requested"
  sc.exe stop $service | Out-Null
  for ($i = 0; $i -lt 75; $i++) { $state = Ask-Service; if ($state -notmatch "STATE" -or $state -match "STOPPED") { break }; Start-Sleep -Milliseconds 400 }
  Log "after stop: $state"
  Stop-Process -Name $engine -Force
  for ($i = 0; $i -lt 50 -and (Get-Process $engine); $i++) { Start-Sleep -Milliseconds 300 }
  Log ("process after kill: " + $(if (Get-Process $engine) { "STILL ALIVE" } else { "dead" }))
}`,
    `function Start-Engine {
  for ($try = 0; $try -lt 6; $try++) {
    sc.exe start $service | Out-Null
    for ($i = 0; $i -lt 16; $i++) { $state = Ask-Service; if ($state -match "RUNNING") { break }; Start-Sleep -Milliseconds 500 }
    if ($state -match "RUNNING") { break }
    Log "start attempt $try did not reach RUNNING yet - retrying"
    Start-Sleep -Milliseconds 600
  }
  $script:running = $state -match "RUNNING"
  Log "final: running=$running | $state"
}`,
    ...steps,
    `if ($left.Count) { exit ${FILES_LEFT} }`,
    `if (-not $running) { exit ${NOT_RUNNING} }`,
    'exit 0',
  ].join('\n')
}
