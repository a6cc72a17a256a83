import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beginLongLogAnew } from '../base/log-limit.ts'
import type { PageRules } from '../desktop/desktop.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'

const HELD_MOST = 2000
const LEVELS = { log: 'LOG', warn: 'WAR', error: 'ERR', info: 'INF' } as const
type Level = keyof typeof LEVELS

/** Lines that wait until it is known whose log this is; absent once it is open. */
let held: string[] | undefined
let echoes = false

/**
 * From here on the console's lines go to `main.log`, and errors that nobody caught are noted there instead of ending the
 * process. With `echo` the lines also show where the program was started, and those that are for nobody's later reading.
 */
export function installMainLog(echo: boolean): void {
  held = []
  echoes = echo
  try {
    mkdirSync(getBaseDataDir(), { recursive: true })
  } catch {}
  const { log, warn, error, info } = console
  const before = { log, warn, error, info }
  for (const level of Object.keys(LEVELS) as Level[]) {
    console[level] = (...values: unknown[]) => {
      write(LEVELS[level], values)
      if (echo) before[level].apply(console, values)
    }
  }
  if (!echo) console.debug = () => {}
  // Whoever read along may be gone. Noted, each such error would be told there, too, and fail again for ever.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
  process.on('uncaughtException', noteException)
  process.on('unhandledRejection', noteRejection)
}

/** Called once it is known whether this process is the first. Another one only adds its lines to the first one's log. */
export function openMainLog(isFirst: boolean): void {
  if (!held) return
  const lines = held
  held = undefined
  const file = mainLogFile()
  try {
    if (isFirst) writeFileSync(file, `=== main log started ${new Date().toISOString()} (pid=${process.pid}) ===\n`)
    else appendFileSync(file, `=== a second launch (pid=${process.pid}) found the app running and left ===\n`)
    if (lines.length > 0) appendFileSync(file, lines.join(''))
    if (isFirst && echoes) process.stdout.write(`[DevLogs] Main process console -> ${file}\n`)
  } catch {}
}

function mainLogFile(): string {
  return join(getBaseDataDir(), 'main.log')
}

function write(word: string, values: unknown[]): void {
  const line = `[${new Date().toISOString().slice(11, 23)}] [${word}] ${messageOf(values)}\n`
  if (held) {
    if (held.length < HELD_MOST) held.push(line)
    return
  }
  try {
    const file = mainLogFile()
    const isNew = beginLongLogAnew(file)
    const head = isNew ? `=== main log goes on ${new Date().toISOString()} (pid=${process.pid}) ===\n` : ''
    appendFileSync(file, head + line)
  } catch {}
}

function messageOf(values: unknown[]): string {
  try {
    return values.map(textOf).join(' ')
  } catch {
    return '[main.log serialize error]'
  }
}

function textOf(value: unknown): string {
  if (typeof value === 'string') return value
  if (value instanceof Error) return value.stack || value.message
  try {
    return JSON.stringify(value) ?? ''
  } catch {
    return String(value)
  }
}

const noteException = (error: unknown) => noteCrash('uncaughtException:', error)
const noteRejection = (error: unknown) => noteCrash('unhandledRejection:', error)

function noteCrash(what: string, error: unknown): void {
  openMainLog(false)
  write('CRASH', [what, error])
}

/** Copies the page's console into a file, for whoever develops the page. */
export function rendererLog(): NonNullable<PageRules['said']> {
  const file = join(getBaseDataDir(), 'renderer.log')
  try {
    writeFileSync(file, `=== renderer log started ${new Date().toISOString()} ===\n`)
  } catch {}
  process.stdout.write(`[DevLogs] Renderer console -> ${file}\n[DevLogs] Tail with: Get-Content -Wait "${file}"\n`)
  return (level, text, source, line) => {
    const at = source && ` (${source.slice(source.lastIndexOf('/') + 1)}:${line})`
    const said = `[${new Date().toISOString().slice(11, 23)}] [${level.slice(0, 3).toUpperCase()}] ${text}${at}\n`
    process.stdout.write(said)
    try {
      appendFileSync(file, said)
    } catch {}
  }
}
