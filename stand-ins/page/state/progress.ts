import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { project } from './place.ts'

/** How far sending is; the sizes are texts of the engine's. */
type Progress = { phase: string; complete?: number; count?: number; bytesDone?: string; bytesTotal?: string }

/** Set while saves of the open project are on their way, whoever sends them. */
export const progress = signal<Progress | undefined>()

const ENDS = ['sent', 'done', 'failed']

export function followProgress(): void {
  const take = (event: Progress & { path: string }) => {
    if (event.path === project.peek()) progress.value = ENDS.includes(event.phase) ? undefined : event
  }
  velloran.onPushProgress(take)
  velloran.onPublishProgress(take)
}
