import { account, refreshAccount, signIn } from '../state/sign-in.ts'
import { Option } from './option.tsx'

type Account = { signedIn?: boolean; available?: boolean; name?: string; email?: string; error?: string }

export function You() {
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
