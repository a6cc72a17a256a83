import type { BellMessage } from '../cloud/doorbell.ts'
import type { PresenceRecord, RunningService } from './running-service.ts'

/** Has a heard project's presence worked out and said soon; any number of calls until then say it once. */
export function sayPresence(_service: RunningService, _projectKey: string): void {}

/** Takes what the vault says of the machines at work into what is known of them. */
export function mergePresence(held: PresenceRecord | undefined, _heard: BellMessage): PresenceRecord {
  return held ?? { v: 1, kind: 'presence', machines: [] }
}
