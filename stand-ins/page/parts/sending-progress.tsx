import { progress } from '../state/get-and-send.ts'

const PHASES: Record<string, string> = {
  saving: 'Saving what is new',
  linking: 'Making its link',
  checking: 'Looking whether all of it arrived',
}

const UNITS = ['B', 'KiB', 'MiB', 'GiB', 'TiB']

/** The number in "1.50 MiB". */
function bytesIn(text = ''): number {
  const [amount, unit = ''] = text.split(' ')
  return Number(amount) * 1024 ** UNITS.indexOf(unit) || 0
}

/** How far the saves are on their way to the cloud. Other work goes on meanwhile. */
export function SendingProgress() {
  const now = progress.value
  if (!now) return null
  const { phase, complete = 0, count = 0, bytesDone, bytesTotal } = now
  const [done, all] = [bytesIn(bytesDone), bytesIn(bytesTotal)]
  // While neither is known, the bar only moves.
  const part = all > 0 ? { value: done, max: all } : count > 0 ? { value: complete, max: count } : {}
  return (
    <div class="sending">
      <div class="row">
        <span class="grow" role="status">
          {PHASES[phase] ?? 'Sending'}
        </span>
        <small>{bytesDone && bytesTotal ? `${bytesDone} of ${bytesTotal}` : ''}</small>
      </div>
      <progress {...part} aria-label="Sent" />
    </div>
  )
}
