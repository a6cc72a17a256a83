/*
 * Starts the connector program, opens a window on the page that it serves, and ends the program
 * when that window closes. The window, the process and an opening under way are kept in module
 * variables, so that repeated requests meet the same ones. Loading goes on after the opening has
 * been answered, with retries until the program listens.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { plainText } from '../base/plain-text.ts'
import type { connectorChannels } from '../channels/agents.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Desktop, Window } from '../desktop/desktop.ts'
import { CONNECTOR_ORIGIN, originOf } from '../guards/web-guard.ts'

const STARTED_MS = 300
/** A minute: on a busy machine the program takes long to start. */
const LOAD_TRIES = 200
const ENDED_MS = 2000

/** What the window shows until its page has come, by the theme of the page that opened it. */
const CONNECTOR_FLASH_BG = {
  light: '#F0EFED',
  blueprint: '#0EA5E9',
  dark: '#080E18',
  'dark-neutral': '#0a0a0a',
  eclipse: '#000000',
  velloran: '#080E18',
} as const
type Theme = keyof typeof CONNECTOR_FLASH_BG

const NOT_HERE =
  'The connector window is Windows-only. Choose your AI tools in Settings, under Let AI agents use Velloran. To add one by hand: claude mcp add velloran -- velloran-mcp'
const NOT_FOUND = 'velloran-connector.exe not found. Build it via mcp-connector/ and try again.'

type ConnectorOpened = { success: true; reused: boolean } | { success: false; error: string }

let window: Window | undefined
let program: ChildProcess | undefined
let opening: Promise<ConnectorOpened> | undefined

/** Opens the window in which the connector program shows how AI agents reach Velloran, or brings it forward. */
export async function openConnector(desktop: Desktop, theme: unknown): Promise<ConnectorOpened> {
  if (window) {
    window.act('focus')
    return { success: true, reused: true }
  }
  // Calls that come while one opening runs get its promise and its theme. It is cleared on failure
  // too, so that the next call tries afresh.
  opening ??= openAnew(desktop, isTheme(theme) ? theme : 'blueprint').finally(() => {
    opening = undefined
  })
  return opening
}

function isTheme(theme: unknown): theme is Theme {
  // An own key is asked for, as a name like toString would otherwise pass for a theme.
  return typeof theme === 'string' && Object.hasOwn(CONNECTOR_FLASH_BG, theme)
}

async function openAnew(desktop: Desktop, theme: Theme): Promise<ConnectorOpened> {
  const file = join(desktop.facts.resourcesFolder, 'velloran', 'velloran-connector.exe')
  if (!existsSync(file)) return { success: false, error: process.platform === 'win32' ? NOT_FOUND : NOT_HERE }
  try {
    program = await started(file)
  } catch (error) {
    return { success: false, error: `the connector did not start: ${(error as Error).message}` }
  }
  await wait(STARTED_MS)
  const opened = desktop.openWindow({
    title: 'Velloran Connector',
    bounds: { width: 960, height: 680 },
    least: { width: 520, height: 360 },
    look: 'main',
    background: CONNECTOR_FLASH_BG[theme],
    shown: true,
    bridge: 'connector',
    rules: { mayGo: address => originOf(address) === CONNECTOR_ORIGIN },
    changed(what) {
      if (what !== 'closed') return
      // Forgotten first, so that a new request opens a window instead of focusing a closed one.
      window = undefined
      void shutdownConnector()
    },
  })
  window = opened
  const query = new URLSearchParams({ name: 'velloran', cmd: 'velloran-mcp', theme })
  // Not awaited: success means that the program started and the window opened, not that its page
  // came.
  void loadOnceUp(opened, `${CONNECTOR_ORIGIN}/?${query}`)
  return { success: true, reused: false }
}

async function started(file: string): Promise<ChildProcess> {
  const words = [new URL(CONNECTOR_ORIGIN).port, '--no-window']
  const child = spawn(file, words, { windowsHide: true, stdio: ['ignore', 'ignore', 'pipe'] })
  child.stderr.on('data', text => process.stderr.write(`[connector] ${plainText(String(text))}`))
  child.once('exit', () => {
    // A late exit of an earlier process must not clear the one that has replaced it.
    if (program === child) program = undefined
  })
  // Rejects when the process gives an error instead of spawning, which openAnew turns into its
  // answer.
  await once(child, 'spawn')
  return child
}

/** The program may need longer than usual until its page answers. */
async function loadOnceUp({ page, is }: Window, address: string): Promise<void> {
  for (let tries = 0; tries < LOAD_TRIES && is.there; tries++) {
    try {
      // Awaited here so that a failed load lands in the catch and is tried again.
      return await page.load(address)
    } catch {
      await wait(STARTED_MS)
    }
  }
}

/** Asks the program to end, and sees to it that it does. One that another run of Velloran left hears it, too. */
export async function shutdownConnector(): Promise<void> {
  // Taken out before the wait, so that a program started meanwhile is not the one killed.
  const ended = program
  program = undefined
  // After two seconds the request is given up, and the kill follows in either case.
  const signal = AbortSignal.timeout(ENDED_MS)
  await fetch(`${CONNECTOR_ORIGIN}/api/shutdown`, { method: 'POST', signal }).catch(() => {})
  ended?.kill()
}

export const connectorHandlers = {
  minimize: () => window?.act('minimise'),
  maximize: () => window?.act(window.is.maximised ? 'unmaximise' : 'maximise'),
  close: () => window?.act('close'),
} satisfies HandlersOf<typeof connectorChannels>
