import { signal } from '@preact/signals'
import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { count, size } from '../counts-and-sizes.ts'
import { openCopy } from '../state/add-project.ts'
import { action } from '../state/button-action.ts'
import { place } from '../state/place.ts'
import { refreshProjects } from '../state/projects.ts'
import { account, joinCloud, signIn } from '../state/sign-in.ts'
import { Refusal } from './notes.tsx'

/** Takes a project that somebody sent a link to; first it shows what that holds. */
export function FromLink({ asked }: { asked?: true }) {
  const [link, setLink] = useState('')
  const field = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => {
    if (asked) field.current?.focus()
  }, [])
  const seen = preview.value?.link === link ? preview.value : undefined
  const isBusy = lookAtLink.busy.value || takeLink.busy.value || joinCloud.busy.value
  const key = KEY.exec(link)?.[0]
  const verb = key ? 'Go there' : takeLink.busy.value ? 'Getting it' : seen ? 'Get a copy' : 'Get it'
  return (
    <form
      class="link"
      onSubmit={event => {
        event.preventDefault()
        for (const one of [joinCloud, lookAtLink, takeLink]) one.forget()
        void (key ? joinCloud(key) : seen ? takeLink(link) : lookAtLink(link))
      }}
    >
      <label for="link">Somebody sent you a link, or the key of an invitation?</label>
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
      <Refusal of={joinCloud} />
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

/**
 * It opens the cloud on somebody else's computer, and may stand among the other lines of the invitation. One that was not
 * copied to its end is told of as such.
 */
const KEY = /(?<!\S)\d{1,5}-\w{40,}(?!\S)/

/** What lies behind a link, before it is taken. */
const preview = signal<{ link: string; name: string; files: number; bytes: number } | undefined>()

const lookAtLink = action(async (link: string) => {
  preview.value = undefined
  const answer = await velloran.vaultPreviewLink(link.trim())
  if (!answer.ok) return isAddress(link) ? takeLink(link) : answer
  preview.value = { link, name: answer.name, files: answer.leaves.length, bytes: answer.bytes }
  return answer
})

const takeLink = action(async (link: string) => {
  const from = place.peek()
  const answer = await velloran.vaultAddFromLink(link.trim(), undefined)
  if (!answer.ok) return { ...answer, error: whyNot(link, answer.error) }
  preview.value = undefined
  await refreshProjects()
  await openCopy(answer, from)
  return answer
})

const isAddress = (link: string) => /^\s*\w+:\/\//.test(link)

/** What keeps most people from a project whose link they have is that nobody let them in yet. */
function whyNot(link: string, refusal: string): string {
  if (refusal === 'no project at that address') {
    return 'there is no project at that address, or nobody has let you in yet: ask whoever sent the link'
  }
  // A link made on somebody's own computer leads to the cloud there, which others only reach once they were invited.
  if (!/ is not (the cloud that|one of Velloran's hosts)/.test(refusal)) return refusal
  const { host } = new URL(link.trim())
  return `this link leads to ${host}, and this computer uses another cloud. Ask whoever sent it to invite you: their invitation connects this computer with theirs`
}
