import type { AcceptedPush } from '../../store/vault-side.ts'
import type { CloudState } from './cloud-state.ts'

/** Pushes that were answered as taken and are still to be merged; they outlive the cloud's end. */
export function acceptedPushes(state: CloudState): AcceptedPush[] {
  return state.prepare('SELECT repository, account, branch, save FROM accepted ORDER BY rowid').all() as AcceptedPush[]
}

export function keepAccepted(state: CloudState, push: AcceptedPush): void {
  state
    .prepare('INSERT OR REPLACE INTO accepted (repository, account, branch, save) VALUES (?, ?, ?, ?)')
    .run(push.repository, push.account, push.branch, push.save)
}

export function dropAccepted(state: CloudState, push: AcceptedPush): void {
  state.prepare('DELETE FROM accepted WHERE repository = ? AND save = ?').run(push.repository, push.save)
}
