/*
 * Ties the end of the process to the desktop's two quit events. 'before quit' marks the
 * application as quitting, lets go of what is visible or in use, and starts a timer that forces
 * the exit. 'will quit' then ends the picture decoder and the vault. Signals and the loss of the
 * starting process go straight to `desktop.exit`.
 */
import { inOrder, msSinceBoot } from '../app/boot-steps.ts'
import { paced } from '../base/pace.ts'
import { processAlive } from '../base/process-alive.ts'
import { shutdownVault } from '../captures/capture-library.ts'
import { shutdownHdrCapture } from '../hdr-capture/screen-duplication.ts'
import { endPictureDecoder } from '../media/pictures/decoder-queue.ts'
import { stopVault } from '../vault/engine/stopping.ts'
import { stopSearch } from '../vornide/start-search.ts'
import { shutdownConnector } from '../windows/connector.ts'
import { startQuitting } from '../windows/main-window.ts'
import { destroyTray } from '../windows/tray.ts'
import type { Run } from './run.ts'

const STALLED_MS = 8000
const STARTER_LOOK_MS = 2000
/**
 * By shell custom 128 plus the signal's number: 128 + 2 = 130 and 128 + 15 = 143.
 */
const SIGNALS = { SIGINT: 130, SIGTERM: 143 } as const

/** Has the application end in its order: at first what people would still see or use, at last the vault. */
export function endInOrder({ desktop }: Run): void {
  // With a listener here Node no longer ends the process on an uncaught error: it is logged, and
  // the application runs on.
  process.on('uncaughtException', error => console.error('[main] uncaught exception:', error))
  process.on('exit', code => console.error(`[main] PROCESS EXIT code=${code} after ${msSinceBoot()}ms`))
  for (const [signal, code] of Object.entries(SIGNALS)) {
    process.on(signal, () => {
      console.log(`[main] ${signal}: exiting ${code}`)
      desktop.exit(code)
    })
  }

  endWithStarter(desktop)

  // Set before the steps begin, so that a further 'before quit' neither repeats them nor starts a
  // second timer.
  let isClean = false
  desktop.on('before quit', () => {
    console.error(`[main] before-quit at ${msSinceBoot()}ms`)
    if (isClean) return
    isClean = true
    startQuitting()
    inOrder(undefined, [
      ['connector shut down', () => void shutdownConnector()],
      ['shortcuts released', () => desktop.shortcuts?.dropAll()],
      ['tray gone', destroyTray],
      ['captures closed', shutdownVault],
      ['search let go', stopSearch],
      ['screen let go', shutdownHdrCapture],
    ])
    // Whatever hangs from here on, the process ends.
    const stalled = () => {
      console.error('[main] quit stalled 8s after cleanup, forcing exit')
      desktop.exit(0)
    }
    // Counted from the end of the steps above. Unreferenced, the timer doesn't itself hold up a
    // process that could end sooner.
    setTimeout(stalled, paced(STALLED_MS)).unref()
  })
  desktop.on('will quit', () => {
    console.error(`[main] will-quit at ${msSinceBoot()}ms`)
    inOrder(undefined, [
      ['picture decoder ended', endPictureDecoder],
      ['vault stopped', stopVault],
    ])
  })
}

/** The command that starts a checkout runs its cloud, too, and passes Ctrl+C on: killed, it would leave neither. */
function endWithStarter(desktop: Run['desktop']): void {
  const starter = Number(process.env.VELLORAN_STARTER)
  // Unset gives NaN and an empty value 0; either way there is no starter to watch.
  if (!starter) return
  const look = () => {
    if (processAlive(starter)) return
    console.log('[main] what started this process is gone: exiting')
    desktop.exit(0)
  }
  setInterval(look, STARTER_LOOK_MS).unref()
}
