/*
 * Shows who is signed in at the cloud, with the way to change that, and lists the person's
 * sign-ins on other computers so that they can be ended. Both parts hang on `account`: the first
 * draws it, and the second reads its list again when it changes.
 */
import { when } from '../dates.ts'
import { BackToOwnCloud } from '../parts/get-and-send.tsx'
import { useAnswer } from '../parts/loading.tsx'
import { Refusal } from '../parts/notes.tsx'
import { action } from '../state/button-action.ts'
import { account, accountApi, isGuest, leaveCloud, refreshAccount, signIn } from '../state/sign-in.ts'
import { Option } from './option.tsx'

type Account = { signedIn?: boolean; available?: boolean; name?: string; email?: string; error?: string }

export function You() {
  return (
    <>
      <Yourself />
      <OtherSignIns />
    </>
  )
}

/**
 * The order of the cases matters. An account that could not be read is told apart from being
 * signed out, and a guest is caught before `signedIn` is looked at, to be offered the way back
 * instead of another sign-in.
 */
function Yourself() {
  const { signedIn, available, name, email }: Account = account.value ?? {}
  return (
    <section>
      <h2>You</h2>
      {!account.value ? (
        <Option title="Whether you are signed in could not be read">
          <button type="button" onClick={refreshAccount}>
            Try again
          </button>
        </Option>
      ) : isGuest.value ? (
        <Option title={name ?? email ?? 'You are not signed in'} about="At the cloud that you were invited to.">
          <BackToOwnCloud />
        </Option>
      ) : signedIn ? (
        <Option title={name ?? email ?? 'You are signed in'} about={name && email}>
          <button type="button" onClick={signIn}>
            Sign in as somebody else
          </button>
        </Option>
      ) : (
        <Option title="You are not signed in" about="Signed in, you can send projects and share them.">
          {available !== false && (
            <button type="button" class="main" onClick={signIn}>
              Sign in
            </button>
          )}
        </Option>
      )}
      <Refusal of={leaveCloud} />
    </section>
  )
}

type SignIn = { id: string; client: string; made: number; current: boolean }

/** On other computers, of which one may be lost. */
function OtherSignIns() {
  const { answer: others, again } = useAnswer(otherSignIns, [account.value])
  // Nothing is drawn while the list loads, when it could not be had, or when this computer is the
  // only one.
  if (!others?.length) return null
  return (
    <section>
      <h2>Your other computers</h2>
      {others.map(({ id, client, made }) => (
        <Option key={id} title={`A computer${systemOf(client)}`} about={`Signed in since ${when(made)}.`}>
          <button type="button" disabled={end.busy.value} onClick={() => end(id).then(again)}>
            Sign it out
          </button>
        </Option>
      ))}
      <Refusal of={end} />
    </section>
  )
}

async function otherSignIns(): Promise<SignIn[]> {
  // An answer without `sessions` counts as an empty list.
  const { sessions = [] } = await accountApi<{ sessions: SignIn[] }>('/api/auth/list-sessions')
  return sessions.filter(({ current }) => !current)
}

/** " with Windows"; an invitation doesn't tell where it was taken. */
function systemOf(client: string): string {
  // Takes the word between a bracket and a semicolon: "(darwin; arm64)" gives "darwin" and so "
  // with macOS". Without a match, or with a system not in the table, the title stays "A computer".
  const [, system = ''] = /\((\w+);/.exec(client) ?? []
  const name = { win32: 'Windows', darwin: 'macOS', linux: 'Linux' }[system]
  return name ? ` with ${name}` : ''
}

const end = action((id: string) => accountApi('/api/auth/revoke-session', { method: 'POST', body: { id } }))
