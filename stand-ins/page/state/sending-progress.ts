import { computed } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { checkCloud } from './get-and-send.ts'
import { kept } from './kept.ts'
import { project } from './place.ts'

/** How far sending is; the sizes are texts of the engine's. */
type Progress = { phase: string; complete?: number; count?: number; bytesDone?: string; bytesTotal?: string }

const ENDS = ['sent', 'done', 'failed']

/** The saves on their way, by project. A page that is loaded anew goes on with them. */
const onTheWay = kept<Record<string, Progress>>('sending', {})

/** Set while saves of the open project are on their way, whoever sends them. */
export const progress = computed(() => onTheWay.value[project.value ?? ''])

export function followProgress(): void {
  const take = (event: Progress & { path: string }) => {
    const { [event.path]: _, ...others } = onTheWay.peek()
    const hasEnded = ENDS.includes(event.phase)
    onTheWay.value = hasEnded ? others : { ...others, [event.path]: event }
    if (hasEnded && event.path === project.peek()) void checkCloud()
  }
  velloran.onPushProgress(take)
  velloran.onPublishProgress(take)
  dropEnded(onTheWay.peek())
}

/** What ended while there was no page was told to nobody. */
function dropEnded(before: Record<string, Progress>): void {
  const stop = velloran.onVaultTransfers(running => {
    if (running > 0) return
    stop()
    const now = Object.entries(onTheWay.peek())
    onTheWay.value = Object.fromEntries(now.filter(([path, event]) => event !== before[path]))
  })
}
