import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { entriesOf } from '../../base/folder-entries.ts'
import { powerShell, powerShellText } from '../../base/power-shell.ts'
import { renameOver } from '../../base/replace-file.ts'
import { type RunCommand, runHidden } from '../../base/run-hidden.ts'
import { windowsToolFolder } from '../installed-quarn.ts'
import { copyNewer, mcpScriptNear, writeIfOther } from './placing.ts'

let quarnCliEnsured = false
let mcpLauncherEnsured = false

/** Puts the command-line tool that lies beside the search program on the person's path, once per run. */
export function ensureQuarnCli(engine: string, run = runHidden): void {
  if (quarnCliEnsured) return
  quarnCliEnsured = true
  const source = join(dirname(engine), 'quarn.exe')
  if (!existsSync(source)) return
  try {
    const bin = commandFolder()
    const copy = join(bin, 'quarn.exe')
    const isCopied = copyNewer(source, copy, replaceRunning)
    // An earlier version's, which Windows would start first in some shells.
    rmSync(join(bin, 'quarn.cmd'), { force: true })
    addToPath(bin, run)
    console.log(`[Vornide] quarn CLI ready on PATH: ${copy}${isCopied ? ' (copied)' : ''}`)
  } catch (error) {
    console.log(`[Vornide] quarn CLI setup skipped: ${error}`)
  }
}

/** The same for what AI agents start. */
export function ensureMcpLauncher(engine: string, run = runHidden): void {
  if (mcpLauncherEnsured) return
  mcpLauncherEnsured = true
  const source = join(dirname(engine), 'velloran-mcp.exe')
  if (!existsSync(source)) return
  const script = mcpScriptNear(dirname(engine))
  if (!script) {
    console.log(`[Vornide] MCP launcher skipped: its script was not found near ${source}`)
    return
  }
  try {
    const bin = commandFolder()
    const copy = join(bin, 'velloran-mcp.exe')
    copyNewer(source, copy, replaceRunning)
    writeIfOther(join(bin, 'mcp-js-path.txt'), script)
    writeIfOther(join(bin, 'node-runtime.txt'), process.execPath)
    addToPath(bin, run)
    console.log(`[Vornide] MCP launcher ready on PATH: ${copy} -> ${script}`)
  } catch (error) {
    console.log(`[Vornide] MCP launcher shim skipped: ${error}`)
  }
}

/** Windows neither replaces nor deletes a program that runs, but lets it have another name: it goes with a later copy. */
function replaceRunning(from: string, to: string): void {
  const old = `${to}.${Date.now()}.old`
  const isThere = existsSync(to)
  if (isThere) renameSync(to, old)
  try {
    renameOver(from, to)
  } catch (error) {
    if (isThere) renameSync(old, to)
    throw error
  }
  for (const { name } of entriesOf(dirname(to)))
    try {
      if (name.endsWith('.old')) rmSync(join(dirname(to), name))
    } catch {}
}

function commandFolder(): string {
  const folder = windowsToolFolder()
  mkdirSync(folder, { recursive: true })
  return folder
}

function addToPath(folder: string, run: RunCommand): void {
  const known = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  if (known.some(entry => entry.toLowerCase() === folder.toLowerCase())) return
  void run(powerShell(userPathScript(folder)))
  process.env.PATH = [...known, folder].join(delimiter)
}

/** Reads the person's path with its `%...%` entries as they are, which it must keep. */
function userPathScript(folder: string): string {
  return [
    `$folder = ${powerShellText(folder)}`,
    "$key = [Microsoft.Win32.Registry]::CurrentUser.OpenSubKey('Environment', $true)",
    "$old = [string]$key.GetValue('Path', '', 'DoNotExpandEnvironmentNames')",
    "if ($old.Split(';') -notcontains $folder) { $key.SetValue('Path', ($old.TrimEnd(';') + ';' + $folder).TrimStart(';'), 'ExpandString')",
    // Any change made this way tells open programs that the path is another one.
    "[Environment]::SetEnvironmentVariable('VelloranPathTold', $null, 'User') }",
  ].join('; ')
}

export function resetForTests(): void {
  quarnCliEnsured = false
  mcpLauncherEnsured = false
}
