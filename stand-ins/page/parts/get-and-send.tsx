import { count, size } from '../counts-and-sizes.ts'
import { Icon, type IconName } from '../icons/icon.tsx'
import { keyName } from '../key-names.ts'
import { authorsOf, listed } from '../people-names.ts'
import { sentence } from '../reword-refusals.ts'
import { mergeWaits, older, unknown, unsentLines } from '../state/changes.ts'
import {
  checkCloud,
  coming,
  get,
  incoming,
  isKeptOff,
  onlyReads,
  progress,
  send,
  standing,
} from '../state/get-and-send.ts'
import { lookAtSettings, screen } from '../state/place.ts'
import { current, isFolderGone } from '../state/projects.ts'
import { account, isGuest, leaveCloud, signIn } from '../state/sign-in.ts'
import { newest, shown } from '../state/time-line.ts'
import { apart, goTo, line, MAIN } from './apart.tsx'
import { JustDone, Note, Refusal } from './notes.tsx'
import { OwnProject, part } from './own-project.tsx'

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

const inWords = (name: string): string => (name === MAIN ? 'the main line' : name)

/** What Ctrl Shift S does. */
export const sync = (): void => nextStep()?.act?.()

function nextStep(): Next | undefined {
  if (get.busy.value) return { icon: 'get', text: 'Getting', act: get, busy: true }
  if (send.busy.value || progress.value) return { icon: 'send', text: 'Sending', act: send, busy: true }
  const found = standing.value
  if (!found || isFolderGone.value || unknown.value !== undefined) return undefined
  const { state, ahead, behind } = found
  // All that came after it counts as not here.
  if (older.value) return { icon: 'get', text: 'Go to the newest', act: get }
  if (behind > 0) {
    const from = authorsOf(incoming.value)
    return { icon: 'get', text: `Get ${count(behind, 'save')}${from && ` from ${from}`}`, many: behind, act: get }
  }
  if (state === 'local') {
    const all = newest.value?.version ?? 0
    return all > 0 ? { icon: 'send', text: `Send ${count(all, 'save')}`, many: all, act: send } : undefined
  }
  if (isKeptOff()) return undefined
  if (ahead > 0 && onlyReads.value) return { icon: 'offline', text: `${count(ahead, 'save')} only here` }
  if (ahead > 0) return { icon: 'send', text: `Send ${count(ahead, 'save')}`, many: ahead, act: send }
  const waiting = unsentLines.value.filter(({ deleted }) => !deleted)
  if (waiting.length > 0 && state !== 'offline' && !onlyReads.value) {
    return { icon: 'send', text: `Send what is on ${listed(waiting.map(({ name }) => inWords(name)))}`, act: send }
  }
  if (state === 'offline') return { icon: 'offline', text: 'No connection' }
  if (current.value?.remoteGoneAt) return { icon: 'offline', text: 'Only on this computer' }
  // The cloud does not know a new line; all of this one is in the main line.
  const isBegun = apart.value?.own.length !== 0
  if (state === 'failed' && isBegun) {
    const isMine = current.value?.vaultAt && !onlyReads.value
    return isMine ? { icon: 'send', text: 'Send', act: send } : { icon: 'offline', text: 'Not sent' }
  }
  const left = unsentLines.value.map(({ name }) => inWords(name))
  if (left.length > 0) return { icon: 'offline', text: `${listed(left)} not sent` }
  return { icon: 'done', text: onlyReads.value ? 'Nothing new' : 'Everything sent' }
}

/** What became of getting and sending, beside whatever of the project somebody looks at. */
export function HowItWent() {
  // Whoever chooses between versions above the list knows already.
  const isKnown = screen.value === 'changes' && !shown.value && mergeWaits.value
  return (
    <>
      <JustDone />
      {!isKnown && <Refusal of={get} />}
      {!isKnown && <SendRefused />}
    </>
  )
}

/** The cloud has the project and keeps it from this person, or had it once. */
const OTHERS = /cannot be reconnected|belong(s|ed) to (another|a) project/

export const SendRefused = () => (
  <>
    <Refusal of={send}>{OTHERS.test(send.refused.value?.error ?? '') && <OwnProject />}</Refusal>
    <Refusal of={part} />
  </>
)

/** How far the saves are on their way to the cloud, or what comes from there. Other work goes on meanwhile. */
export function SendingProgress() {
  const now = progress.value
  if (!now && get.busy.value) return <Getting />
  if (!now) return null
  const { phase, complete = 0, count: files = 0, bytesDone, bytesTotal } = now
  const [done, all] = [bytesIn(bytesDone), bytesIn(bytesTotal)]
  return (
    <div class="sending">
      <div class="row">
        <span class="grow" role="status">
          {PHASES[phase] ?? 'Sending'}
        </span>
        <small>{amount(done, all)}</small>
      </div>
      <Bar done={all > 0 ? done : complete} all={all > 0 ? all : files} label="Sent" />
    </div>
  )
}

function Getting() {
  const { done, total = coming.value } = current.value?.soFar ?? {}
  if (!total) return null
  return (
    <div class="sending">
      <div class="row">
        <span class="grow" role="status">
          Getting
        </span>
        <small>{amount(done, total)}</small>
      </div>
      <Bar done={done} all={total} label="On their way" />
    </div>
  )
}

/** "300 MB of 1.4 GB", and at first "1.4 GB". */
export const amount = (done: number | undefined, all: number): string =>
  all > 0 ? `${done === undefined ? '' : `${size(done)} of `}${size(all)}` : ''

/** While nobody knows how far it is, the bar only moves; one that was somewhere would go back to its beginning. */
export function Bar({ done, all, label }: { done: number | undefined; all: number; label: string }) {
  const isKnown = done !== undefined && all > 0
  return <progress key={isKnown} {...(isKnown && { value: done, max: all })} aria-label={label} />
}

const PHASES: Record<string, string> = {
  saving: 'Saving what is new',
  linking: 'Making its link',
  checking: 'Looking whether all of it arrived',
}

const UNITS = ['bytes', 'KiB', 'MiB', 'GiB', 'TiB']

/** The number in "1.50 MiB". */
function bytesIn(text = ''): number {
  const [amount, unit = ''] = text.split(' ')
  return Number(amount) * 1024 ** UNITS.indexOf(unit) || 0
}

/** What others deleted for everybody, and is not lost yet. */
export function DeletedLines() {
  const gone = unsentLines.value.filter(({ deleted }) => deleted)
  return gone.map(({ name }) => (
    <Note key={name} icon="warning">
      <span class="grow">
        Somebody deleted {inWords(name)} in the cloud. Its saves are only on this computer now: send them to bring it
        back.
      </span>
      {name === line.value ? (
        <button type="button" disabled={send.busy.value} onClick={() => send()}>
          Send them
        </button>
      ) : (
        <button type="button" onClick={() => goTo(name)}>
          Go there
        </button>
      )}
    </Note>
  ))
}

/** One quiet line while the cloud can't be reached, unless something that was asked for says so already. */
export function CloudNote() {
  if (send.refused.value || get.refused.value || current.value?.status === 'importing') return null
  const [words, signInAs] = cloudNews()
  if (!words) return null
  return (
    <Note icon="offline">
      <span class="grow">{words}</span>
      {signInAs && isGuest.value && <BackToOwnCloud />}
      {signInAs && !isGuest.value && (
        <button type="button" onClick={async () => (await signIn()) && checkCloud()}>
          {signInAs}
        </button>
      )}
      {/* There, it can be kept here alone. */}
      {isKeptOff() && (
        <button type="button" onClick={() => lookAtSettings()}>
          Settings
        </button>
      )}
    </Note>
  )
}

/** What keeps saves from coming and going; where another sign-in would help, what its button says. */
function cloudNews(): [words?: string, signInAs?: string] {
  const { state, error, ahead = 0 } = standing.value ?? {}
  if (state === 'offline') {
    const waiting = current.value?.unpushedAt ? ': your saves wait to be sent' : ''
    return [`The cloud does not answer. You can go on saving${waiting}.`]
  }
  if (error === 'sign in first')
    return [isGuest.value ? 'Your invitation counts no more.' : 'Sign in to get and send saves.', 'Sign in']
  if (isKeptOff()) {
    const { email = 'you' } = (account.value ?? {}) as { email?: string }
    const why = 'it is gone there, open to others alone, or in another cloud. All of it is still on this computer.'
    return [`The cloud does not open this project to ${email}: ${why}`, 'Sign in as somebody else']
  }
  if (onlyReads.value && ahead > 0)
    return ['You can read this project, and send nothing to it: your saves stay on this computer.']
  // A line of its own may be on this computer alone.
  return state === 'failed' && error && !error.includes('no such branch') ? [sentence(error)] : []
}

/** For a guest of somebody else's cloud, who has one of their own. */
export const BackToOwnCloud = () => (
  <button type="button" disabled={leaveCloud.busy.value} onClick={() => leaveCloud()}>
    Go back to your own cloud
  </button>
)
