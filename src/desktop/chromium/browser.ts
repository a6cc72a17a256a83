// The browser's process, and the pages that are opened in it.
import { type ChildProcess, spawn } from 'node:child_process'

import type { Readable, Writable } from 'node:stream'
import { findBrowser } from './find-browser.ts'
import { Pipe, type Session } from './protocol.ts'

export type BrowserSettings = {
  /** The browser's own data. */
  folder: string
  unseen: boolean
  developing: boolean
  softwareRendering: boolean
}
/** One page as the browser has it. */
export type Target = { id: string; session: Session }

/** Each new page starts at an address of its own, by which it is known. */
const START = 'data:text/html,desktop-'
export const isStart = (address: string): boolean => address.startsWith(START)

export class Browser {
  readonly session: Session
  readonly ended: Promise<void>
  readonly #settings: BrowserSettings
  readonly #process: ChildProcess
  readonly #pipe: Pipe
  readonly #awaited = new Map<string, (target: Target) => void>()
  #opened = 0

  constructor(settings: BrowserSettings) {
    const program = findBrowser()
    if (!program) throw new Error('no Chromium, Chrome or Edge is installed')
    this.#settings = settings
    this.#process = spawn(program, [...this.#words(), '--no-startup-window'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    })
    this.ended = new Promise(resolve => {
      this.#process.once('exit', () => resolve())
      this.#process.once('error', () => resolve())
    })
    this.#pipe = new Pipe(this.#process.stdio[3] as Writable, this.#process.stdio[4] as Readable)
    this.session = this.#pipe.browser
    this.session.tell('Target.setDiscoverTargets', { discover: true })
    this.session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const session = this.#pipe.session(sessionId)
      const take = this.#awaited.get(targetInfo.url)
      this.#awaited.delete(targetInfo.url)
      if (take) take({ id: targetInfo.targetId, session })
      else this.#refuse(session, targetInfo.targetId, targetInfo.type)
    })
    // New pages stand still until somebody has prepared them.
    this.session.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    })
  }

  newPage({ width, height }: { width: number; height: number }): Promise<Target> {
    const url = START + ++this.#opened
    return new Promise((resolve, reject) => {
      this.#awaited.set(url, resolve)
      this.session.send('Target.createTarget', { url, newWindow: true, width, height }).catch(reject)
    })
  }

  async close(): Promise<void> {
    this.session.tell('Browser.close')
    const late = setTimeout(() => this.#process.kill('SIGKILL'), 3000)
    await this.ended
    clearTimeout(late)
  }

  /**
   * A page that we did not ask for was opened by another one. It may share the thread of its opener, which must not stand
   * still with it: its requests do, until it is closed.
   */
  #refuse(session: Session, id: string, type: string): void {
    if (type === 'page') session.tell('Fetch.enable', {})
    session.tell('Runtime.runIfWaitingForDebugger')
    if (type === 'page') this.session.tell('Target.closeTarget', { targetId: id })
  }

  #words(): string[] {
    const { folder, unseen, developing, softwareRendering } = this.#settings
    return [
      '--remote-debugging-pipe',
      `--user-data-dir=${folder}`,
      ...(unseen ? ['--headless'] : ['--test-type']),
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      ...(softwareRendering ? ['--disable-gpu'] : []),
      ...(developing ? ['--remote-debugging-port=9222', '--remote-allow-origins=*', '--disk-cache-size=1'] : []),
      ...(developing ? [] : ['--disk-cache-size=134217728']),
      ...QUIET,
    ]
  }
}

/** Our pages work on while nobody sees them, and the browser does nothing on its own account. */
const QUIET = [
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  // Frames of other sites are asked about as ours are only in the process of their page; pages play media from this computer.
  '--disable-site-isolation-trials',
  '--disable-features=LocalNetworkAccessChecks,Translate',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-sync',
  '--disable-domain-reliability',
  '--disable-breakpad',
  '--password-store=basic',
  '--use-mock-keychain',
]
