import { chmodSync, existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { readableText } from '../../base/readable-text.ts'
import { shellQuoted } from '../../base/shell-word.ts'
import { appImageFile, shimDir, writeShims } from '../appimage-shims.ts'
import { getBaseDataDir } from '../base-data-folder.ts'
import { macAppTransient } from '../mac-app-transient.ts'
import { copyNewer, mcpScriptNear, writeIfOther } from './placing.ts'

const TOOLS = ['quarn', 'velloran-mcp']

let posixCliEnsured = false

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
  const links = process.env.XDG_BIN_HOME || join(homedir(), '.local', 'bin')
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
    writeIfOther(join(links, tool), `#!/bin/sh\nexec ${shellQuoted(join(bin, tool))} "$@"\n`, 0o755)
    return true
  })
  if (placed.length === 0) return
  const runtime = join(bin, 'node-runtime.txt')
  // They go on with another application that is there, when this one is only passing.
  if (macAppTransient(process.execPath) && existsSync(readableText(runtime)?.trim() ?? '')) return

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

export function resetForTests(): void {
  posixCliEnsured = false
}
