import { chmodSync, copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { basename, delimiter, dirname, join } from 'node:path'
import { entriesOf } from '../base/files-and-folders.ts'
import { xdgFolder } from '../base/program-folders.ts'
import { readableText } from '../base/readable-text.ts'
import { renameOver, replaceFile } from '../base/replace-file.ts'
import { powerShell, powerShellText, type RunCommand, runHidden } from '../base/run-program.ts'
import { shellQuoted } from '../base/shell-word.ts'
import { appImageFile, shimDir, writeShims } from './appimage-shims.ts'
import { getBaseDataDir } from './base-data-folder.ts'
import { otherInstall } from './install-identity.ts'
import { windowsToolFolder } from './installed-quarn.ts'
import { macAppTransient } from './mac-app-transient.ts'

const TOOLS = ['quarn', 'velloran-mcp']

let posixCliEnsured = false
let quarnCliEnsured = false
let mcpLauncherEnsured = false

/** Places the command-line tools where a terminal and AI agents find them, once per run. */
export function ensurePosixCli(resources: string, shareCli: string | null): void {
  if (posixCliEnsured) return
  posixCliEnsured = true
  try {
    placeTools(resources, shareCli)
  } catch (error) {
    console.log(`[Vornide] POSIX CLI setup skipped: ${error}`)
  }
}

export function posixCliDir(): string {
  return join(getBaseDataDir(), 'bin')
}

function placeTools(resources: string, shareCli: string | null): void {
  const bin = posixCliDir()
  const links = xdgFolder('BIN')
  for (const folder of [bin, links]) mkdirSync(folder, { recursive: true })
  const mcpScript = mcpScriptNear(resources)
  const placed = TOOLS.filter(tool => {
    const source = sourceOf(resources, tool)
    if (!source) return false
    if (tool === 'velloran-mcp' && !mcpScript) {
      console.log(`[Vornide] ${tool} not placed: its script was not found near ${resources}`)
      return false
    }
    copyNewer(source, join(bin, tool))
    chmodSync(join(bin, tool), 0o755)
    if (isOthers(links, tool))
      console.log(`[Vornide] ${tool} in ${links} stays that of ${otherInstall().productName}; this one's is in ${bin}`)
    else writeIfOther(join(links, tool), startOf(join(bin, tool)), 0o755)
    return true
  })
  if (placed.length === 0) return
  const runtime = join(bin, 'node-runtime.txt')
  // They go on with another application that is there, when this one is only passing.
  if (macAppTransient(process.execPath) && namesFile(runtime)) return

  const mcp = mcpScript && lasting(mcpScript)
  const quarn = shareCli && lasting(quickest(shareCli))
  if (mcp) writeIfOther(join(bin, 'mcp-js-path.txt'), mcp)
  if (quarn) writeIfOther(join(bin, 'quarn-js-path.txt'), quarn)
  const image = [mcp, quarn].some(script => script && dirname(script) === shimDir(getBaseDataDir())) && appImageFile()
  writeIfOther(runtime, image || process.execPath)

  console.log(`[Vornide] placed ${placed.join(' + ')} in ${links}`)
  if ((process.env.PATH ?? '').split(':').includes(links)) return
  const line = `          export PATH="${links}:$PATH"`
  console.log(`[Vornide] ${links} is not on PATH. To use them from a terminal, add:\n${line}`)
}

function startOf(tool: string): string {
  return `#!/bin/sh\nexec ${shellQuoted(tool)} "$@"\n`
}

/** The other install keeps the commands that lead to it while it is there: a terminal would go on in other projects. */
function isOthers(links: string, tool: string): boolean {
  const bin = join(dirname(getBaseDataDir()), otherInstall().appData, 'bin')
  const isThere = ['node-runtime.txt', 'quarn-js-path.txt'].every(name => namesFile(join(bin, name)))
  return isThere && readableText(join(links, tool)) === startOf(join(bin, tool))
}

function namesFile(file: string): boolean {
  return existsSync(readableText(file)?.trim() ?? '')
}

/** A tool for all machines, or the one for this kind. */
function sourceOf(resources: string, tool: string): string | undefined {
  const system = process.platform === 'darwin' ? 'macos' : 'linux'
  const own = `${tool}-${system}-${process.arch === 'arm64' ? 'arm64' : 'x64'}`
  return [tool, own].map(name => join(resources, name)).find(existsSync)
}

/** A script's path as it holds at the next start, too: the files of an AppImage lie elsewhere each time. */
function lasting(script: string): string {
  if (!appImageFile()) return script
  const places = { dataDir: getBaseDataDir(), scriptDir: dirname(script), execPath: process.execPath }
  return writeShims(places)[basename(script)] ?? script
}

/** Beside the tool's script may lie the one that starts it in less time, which AI agents' hooks wait for. */
function quickest(shareCli: string): string {
  const first = join(dirname(shareCli), 'first.cjs')
  return existsSync(first) && !appImageFile() ? first : shareCli
}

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
    tryToRemove(join(bin, 'quarn.cmd'))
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
  for (const { name } of entriesOf(dirname(to))) if (name.endsWith('.old')) tryToRemove(join(dirname(to), name))
}

function tryToRemove(file: string): void {
  try {
    rmSync(file, { force: true })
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

/** Copies a program that is another one than the copy, or newer. A running one is replaced, never written into. */
function copyNewer(from: string, to: string, putThere = renameOver): boolean {
  const source = statSync(from)
  const copy = statSync(to, { throwIfNoEntry: false })
  if (copy && copy.size === source.size && copy.mtimeMs >= source.mtimeMs) return false
  const beside = `${to}.${process.pid}.tmp`
  try {
    copyFileSync(from, beside)
    putThere(beside, to)
  } finally {
    rmSync(beside, { force: true })
  }
  return true
}

function writeIfOther(file: string, text: string, mode?: number): void {
  if (existsSync(file) && readFileSync(file, 'utf8').trim() === text.trim()) return
  replaceFile(file, text, { mode })
}

/** The script that serves AI agents: in the folder of the programs or in the one above. */
function mcpScriptNear(folder: string): string | undefined {
  return [folder, dirname(folder)].map(place => join(place, 'vornide-mcp.js')).find(existsSync)
}

export function resetForTests(): void {
  posixCliEnsured = false
  quarnCliEnsured = false
  mcpLauncherEnsured = false
}
