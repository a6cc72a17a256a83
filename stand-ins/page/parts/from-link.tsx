import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import { count, size } from '../counts-and-sizes.ts'
import { lookAtLink, preview, takeLink } from '../state/add-project.ts'
import { account, signIn } from '../state/sign-in.ts'
import { Refusal } from './notes.tsx'

/** Takes a project that somebody sent a link to; first it shows what that holds. */
export function FromLink({ asked }: { asked?: true }) {
  const [link, setLink] = useState('')
  const field = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => {
    if (asked) field.current?.focus()
  }, [])
  const seen = preview.value?.link === link ? preview.value : undefined
  const isBusy = lookAtLink.busy.value || takeLink.busy.value
  const verb = takeLink.busy.value ? 'Getting it' : seen ? 'Get a copy' : 'Get it'
  return (
    <form
      class="link"
      onSubmit={event => {
        event.preventDefault()
        void (seen ? takeLink(link) : lookAtLink(link))
      }}
    >
      <label for="link">Somebody sent you a link?</label>
      <div class="row">
        <input
          id="link"
          ref={field}
          type="text"
          required
          title=""
          placeholder="Paste it here"
          value={link}
          onInput={event => setLink(event.currentTarget.value)}
        />
        <button type="submit" class={seen && 'main'} disabled={isBusy} aria-busy={isBusy}>
          {verb}
        </button>
      </div>
      {seen && (
        <p role="status">
          <b>{seen.name}</b>{' '}
          <span class="soft">
            {count(seen.files, 'file')}, {size(seen.bytes)}
          </span>
        </p>
      )}
      <Refusal of={lookAtLink} />
      <Refusal of={takeLink}>
        {account.value?.signedIn === false && (
          <button type="button" onClick={async () => (await signIn()) && lookAtLink(link)}>
            Sign in
          </button>
        )}
      </Refusal>
    </form>
  )
}
