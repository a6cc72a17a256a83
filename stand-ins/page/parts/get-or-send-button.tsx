/*
 * Offers the one step that is due between this computer and the cloud. nextStep reads the shared
 * signals and picks it; the button and sync both run its act, so click and shortcut agree. A step
 * without act is only a status text, and no step draws nothing.
 */
import { count } from '../counts-and-sizes.ts'
import { keyName } from '../key-names.ts'
import { authorsOf } from '../people-names.ts'
import { get, incoming, progress, send, standing } from '../state/get-and-send.ts'
import { current } from '../state/projects.ts'
import { newest } from '../state/time-line.ts'
import { Icon, type IconName } from './icon.tsx'

type Next = { icon: IconName; text: string; many?: number; act?: () => void; busy?: boolean }

/** The next thing between this computer and the cloud: get, send, or nothing to do. */
export function GetOrSendButton() {
  const next = nextStep()
  if (!next) return null
  const { icon, text, many, act, busy } = next
  if (!act) {
    return (
      <span class="soft row sent" role="status">
        <Icon name={icon} />
        <span class="wide">{text}</span>
      </span>
    )
  }
  return (
    <button
      type="button"
      class="sync"
      title={keyName('S', true)}
      aria-label={text}
      aria-busy={busy}
      disabled={busy}
      onClick={act}
    >
      <Icon name={icon} />
      <span>{text}</span>
      {many !== undefined && <i>{many}</i>}
    </button>
  )
}

/** What Ctrl Shift S does. */
export const sync = (): void => nextStep()?.act?.()

/**
 * The first match wins, so the order matters: running work, then getting, then sending, then plain
 * states. With 2 behind and 3 ahead it offers to get 2, and the 3 come up once behind is 0.
 */
function nextStep(): Next | undefined {
  if (get.busy.value) return { icon: 'get', text: 'Getting', act: get, busy: true }
  if (send.busy.value || progress.value) return { icon: 'send', text: 'Sending', act: send, busy: true }
  const found = standing.value
  if (!found) return undefined
  const { state, ahead, behind } = found
  if (behind > 0) {
    const from = authorsOf(incoming.value)
    return { icon: 'get', text: `Get ${count(behind, 'save')}${from && ` from ${from}`}`, many: behind, act: get }
  }
  // Here the number of the newest version serves as the count: at version 7, many is 7. Without
  // saves there is no step.
  if (state === 'local') {
    const all = newest.value?.version ?? 0
    return all > 0 ? { icon: 'send', text: `Send ${count(all, 'save')}`, many: all, act: send } : undefined
  }
  // Stands before the offline test, so unsent saves keep their button without a connection.
  if (ahead > 0) return { icon: 'send', text: `Send ${count(ahead, 'save')}`, many: ahead, act: send }
  if (state === 'offline') return { icon: 'offline', text: 'No connection' }
  if (state === 'failed') {
    return current.value?.vaultAt ? { icon: 'send', text: 'Send', act: send } : { icon: 'offline', text: 'Not sent' }
  }
  return { icon: 'done', text: 'Everything sent' }
}
