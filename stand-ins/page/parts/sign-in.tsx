import { velloran } from '../bridge.ts'
import { sentence } from '../reword-refusals.ts'
import { browserSignIn, finish, secondProof, sendProof } from '../state/sign-in.ts'
import { Refusal } from './notes.tsx'
import { Dialog } from './question.tsx'

/** Waits while the person signs in with their browser. */
export function SignIn() {
  const isWaiting = browserSignIn.busy.value
  return (
    <Dialog label="Sign in" closed={() => finish(false)}>
      <h2>Sign in</h2>
      {secondProof.value ? (
        <Proof />
      ) : (
        <p role="status">{isWaiting ? 'Your browser is open: sign in there, and this goes on by itself.' : ''}</p>
      )}
      <Refusal of={browserSignIn} />
      <div class="row end">
        <button type="button" onClick={() => finish(false)}>
          Cancel
        </button>
        {isWaiting ? (
          <button type="button" onClick={() => velloran.shareAuthBrowserAgain()}>
            Open the browser again
          </button>
        ) : (
          <button type="button" class="main" onClick={() => browserSignIn()}>
            Sign in
          </button>
        )}
      </div>
    </Dialog>
  )
}

function Proof() {
  const { email, error } = secondProof.value!
  return (
    <form
      class="row"
      onSubmit={event => {
        event.preventDefault()
        void sendProof(new FormData(event.currentTarget).get('code')?.toString() ?? '')
      }}
    >
      <label for="code">{error ? sentence(error) : `The code for ${email ?? 'your account'}`}</label>
      <input id="code" name="code" type="text" inputMode="numeric" autoComplete="one-time-code" />
      <button type="submit" class="main">
        Go on
      </button>
    </form>
  )
}
