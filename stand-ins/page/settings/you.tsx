import { velloran } from '../bridge.ts'
import { when } from '../dates.ts'
import { useAnswer } from '../parts/loading.tsx'
import { Refusal } from '../parts/notes.tsx'
import { action } from '../state/button-action.ts'
import { sure } from '../state/question.ts'
import { account, refreshAccount, signIn } from '../state/sign-in.ts'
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
    </section>
  )
}

type SignIn = { id: string; client: string; made: number; current: boolean }

/** On other computers, of which one may be lost. */
function OtherSignIns() {
  const { answer: others, again } = useAnswer(otherSignIns, [account.value])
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
  const { sessions = [] } = (await velloran.vaultAccountApi('/api/auth/list-sessions', {})) as { sessions?: SignIn[] }
  return sessions.filter(({ current }) => !current)
}

/** " with Windows"; an invitation doesn't tell where it was taken. */
function systemOf(client: string): string {
  const [, system = ''] = /\((\w+);/.exec(client) ?? []
  const name = { win32: 'Windows', darwin: 'macOS', linux: 'Linux' }[system]
  return name ? ` with ${name}` : ''
}

const end = action(
  async (id: string) => {
    const request = { method: 'POST', body: { id } }
    const { ok, message } = (await velloran.vaultAccountApi('/api/auth/revoke-session', request)) as Answer
    return { ok, error: message }
  },
  () => {
    const text = 'Whoever has it gets nothing more from the cloud. What lies on it stays there.'
    return sure('Sign that computer out?', text, 'Sign it out')
  },
)

/** Here the sentence stands in `message`. */
type Answer = { ok?: boolean; message?: string }
