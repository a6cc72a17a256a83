import { useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { Refusal, Unread } from '../parts/note.tsx'
import { action } from '../state/action.ts'
import { useAnswer } from '../state/answer.ts'
import { project } from '../state/place.ts'
import { current } from '../state/projects.ts'
import { sentence } from '../words.ts'
import { Option, Switch } from './option.tsx'

type Person = { id?: string; name?: string; email?: string; role?: string; badge?: string }

const ROLES: Record<string, string> = { write: 'reads and writes', read: 'reads' }

/** Who can open the project, and the ways to bring others in. */
export function People({ name }: { name: string }) {
  const root = project.value!
  const { answer, failed, again } = useAnswer(async () => {
    const [people, info, me] = await Promise.all([
      velloran.vaultPeople(root),
      velloran.vaultShareInfo(root),
      velloran.vaultMyRung(root),
    ])
    return { people, info, mayLetIn: me.ok && me.may?.people === true }
  }, [root, current.value?.hostedUrl])
  const { people, info, mayLetIn } = answer ?? {}
  const link = info?.hostedUrl
  const isOpen = people?.ok === true && people.publicLink
  return (
    <section>
      <h2>Who can open {name}</h2>
      {failed && <Unread why={failed} again={again} />}
      {people?.ok === false && <Option title={sentence(people.error)} />}
      {(people?.people as Person[] | undefined)?.map(({ id, name: who, email, role, badge }) => (
        <Option key={id} title={who ?? email ?? 'Somebody'} about={email}>
          <span class="soft">{badge === 'owner' ? 'owner' : (ROLES[role ?? ''] ?? role)}</span>
        </Option>
      ))}
      {mayLetIn && <LetIn done={again} />}
      {people?.ok && (
        <Switch
          title="Anybody with the link can look"
          about="Nobody can change anything with it."
          on={isOpen}
          busy={visibility.busy.value}
          turn={async on => {
            await visibility(on)
            again()
          }}
        />
      )}
      <Refusal of={visibility} />
      {link && (
        <div class="opt">
          <input type="text" readOnly value={link} aria-label="Link to the project" />
          <CopyButton text={link} />
        </div>
      )}
      {link && people?.ok && !isOpen && <small class="under">It opens only for the people above.</small>}
    </section>
  )
}

const visibility = action((on: boolean) => velloran.vaultSetVisibility(project.peek()!, on ? 'public' : 'private'))

/** People come into the team, and so to all of its projects. */
function LetIn({ done }: { done(): void }) {
  const submit = async (form: HTMLFormElement) => {
    const email = new FormData(form).get('email')?.toString().trim()
    if (!email) return
    await letIn(email)
    if (letIn.refused.value) return
    form.reset()
    done()
  }
  return (
    <>
      <form
        class="opt"
        onSubmit={event => {
          event.preventDefault()
          void submit(event.currentTarget)
        }}
      >
        <input
          type="text"
          name="email"
          required
          placeholder="Somebody's e-mail address"
          aria-label="Somebody's e-mail address"
        />
        <button type="submit" disabled={letIn.busy.value}>
          {letIn.busy.value ? 'Letting them in' : 'Let them in'}
        </button>
      </form>
      <small class="under">They can read and write all projects of your team.</small>
      <Refusal of={letIn} />
    </>
  )
}

const letIn = action(async (email: string) => {
  const board = await velloran.vaultBoard(project.peek()!)
  if (!board.ok) return board
  const body = { email }
  const answer = await velloran.vaultAccountApi(`/api/teams/${board.team.id}/members`, { method: 'POST', body })
  // Here the sentence stands in `message`.
  const { ok, message } = answer as { ok?: boolean; message?: string }
  return { ok, error: message }
})

function CopyButton({ text }: { text: string }) {
  const [isCopied, setCopied] = useState(false)
  const copy = async () => {
    await velloran.clipboardWriteText(text)
    setCopied(true)
  }
  return (
    <button type="button" onClick={copy}>
      {isCopied ? 'Copied' : 'Copy the link'}
    </button>
  )
}
