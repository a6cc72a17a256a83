import { onSwitchProgress } from '../../src/vault/copy/moves/switch-progress.ts'
import { onPushProgress, type PushProgress } from '../../src/vault/copy/transfer/push-progress.ts'
import { onTransferLine } from '../../src/vault/engine/live-transfers.ts'
import { onPublishProgress, type PublishProgress } from '../../src/vault/publishing/publish-progress.ts'
import { onWait } from '../../src/vault/turns/waits.ts'
import { clearProgress, drawProgress } from './progress-line.ts'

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
  // A push is told by the two first.
  onTransferLine(({ verb, line }) => verb === 'push' || drawProgress(`${verb}: ${line}`))
}

function draw({ phase, complete, count, bytesDone, bytesTotal }: PublishProgress | PushProgress): void {
  const sizes = bytesTotal ? ` ${bytesDone} of ${bytesTotal}` : count ? ` ${complete} of ${count} pieces` : ''
  if (PHASES[phase]) drawProgress(PHASES[phase] + sizes)
}
