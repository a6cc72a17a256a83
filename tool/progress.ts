import { plainLine } from '../src/base/plain-text.ts'
import { fmtSize } from '../src/base/sizes.ts'
import { cameSoFar } from '../src/vault/engine/output/sync-output.ts'
import { onTransferLine } from '../src/vault/engine/transfers.ts'
import {
  onPublishProgress,
  onPushProgress,
  onSoFar,
  onSwitchProgress,
  onWait,
  type PublishProgress,
  type PushProgress,
  type SoFar,
} from '../src/vault/turns/progress.ts'
import { fitted } from './terminal-width.ts'

let drawn = false

/** Shows how far long work is, on a terminal only; each line takes the place of the one before. */
export function drawProgress(text: string): void {
  if (!process.stderr.isTTY) return
  process.stderr.write(`\r\x1b[K${fitted(plainLine(text), (process.stderr.columns || 80) - 1)}`)
  drawn = true
}

export function clearProgress(): void {
  if (drawn) process.stderr.write('\r\x1b[K')
  drawn = false
}

const PHASES: Record<string, string> = {
  saving: 'saving',
  pushing: 'sending',
  sending: 'sending',
  linking: 'setting the link',
  checking: 'reading the link back',
}

/** Draws the progress of every push, pull, clone and switch that this process makes, and what it waits for. */
export function showTransfers(): void {
  onPublishProgress(draw)
  onPushProgress(draw)
  onSwitchProgress(({ files, total }) => drawProgress(`writing ${files} of ${total} files`))
  onWait(what => (what ? drawProgress(what) : clearProgress()))
  onSoFar(drawSoFar)
  const soFar = cameSoFar()
  // A push is told by the two first.
  onTransferLine(({ verb, line }) => {
    const came = soFar(line)
    if (came?.total) drawSoFar({ doing: 'getting', ...came })
    else if (verb !== 'push' && !line.startsWith('Syncing')) drawProgress(`${verb}: ${line}`)
  })
}

function drawSoFar({ doing, done, total }: SoFar): void {
  drawProgress(`${doing} ${fmtSize(done)} of ${fmtSize(total)}`)
}

function draw({ phase, complete, count, bytesDone, bytesTotal }: PublishProgress | PushProgress): void {
  const sizes = bytesTotal ? ` ${bytesDone} of ${bytesTotal}` : count ? ` ${complete} of ${count} pieces` : ''
  if (PHASES[phase]) drawProgress(PHASES[phase] + sizes)
}
