/*
 * Lists who can open the project and lets the user invite others, copy the link and open it to
 * anybody. People, link and rights are asked for together, and the invitations after them, since
 * they depend on the rights. All of it is asked for anew when the project, its `hostedUrl` or
 * `minute` changes, and after the switch was turned.
 */
import { velloran } from '../bridge.ts'
import { minute } from '../dates.ts'
import { Refusal, Unread } from '../parts/refusal.tsx'
import { sentence } from '../reword-refusals.ts'
import { useAnswer } from '../state/answer.ts'
import { action } from '../state/button-action.ts'
import { project } from '../state/place.ts'
import { current } from '../state/projects.ts'
import { account } from '../state/sign-in.ts'
import { CopyButton } from './copy-button.tsx'
import { invitedNow, LetIn, lines } from './let-in.tsx'
import { Option, Switch } from './option.tsx'

type Person = { id?: string; name?: string; email?: string; role?: string; badge?: string }

/**
 * A role that is not in here is shown as it stands. The badge of an owner goes before the role.
 */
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
    // A refused answer counts as having no right, so the form for inviting stays away and no
    // invitations are fetched.
    const mayLetIn = me.ok && me.may?.people === true
    return { people, info, mayLetIn, invited: mayLetIn ? await invitedNow(root) : [] }
  }, [root, current.value?.hostedUrl, minute.value])
  const { people, info, mayLetIn, invited = [] } = answer ?? {}
  // They stand with the lines for them.
  const others = (people?.people as Person[] | undefined)?.filter(one => !one.email || one.email !== lines.value?.email)
  // This can be undefined, and so can a person's e-mail. Two missing ones must not match, so
  // “(you)” asks for an e-mail first.
  const mine = (account.value as Person | undefined)?.email
  const link = info?.hostedUrl
  // A loopback address leads back to the computer it is opened on, so `LetIn` gets no site from
  // such a link.
  const isOnlyHere = link?.startsWith('http://127.0.0.1') === true
  const isOpen = people?.ok === true && people.publicLink
  return (
    <section>
      <h2>Who can open {name}</h2>
      {failed && <Unread why={failed} again={again} />}
      {people?.ok === false && <Option title={sentence(people.error)} />}
      {others?.map(({ id, name: who, email, role, badge }) => (
        <Option
          key={id}
          title={`${who ?? email ?? 'Somebody'}${email && email === mine ? ' (you)' : ''}`}
          about={email}
        >
          <span class="soft">{badge === 'owner' ? 'owner' : (ROLES[role ?? ''] ?? role)}</span>
        </Option>
      ))}
      {mayLetIn && (
        <LetIn {...{ name, invited }} site={link && !isOnlyHere ? new URL(link).host : undefined} done={again} />
      )}
      {people?.ok && (
        <Switch
          title="Anybody with the link can look"
          about="Nobody can change anything with it."
          on={isOpen}
          busy={visibility.busy.value}
          turn={async on => {
            // Waited for, as a reading that ran beside the change could still bring the old state.
            await visibility(on)
            again()
          }}
        />
      )}
      <Refusal of={visibility} />
      {link && (
        <div class="opt">
          <input type="text" readOnly value={link} aria-label="Link to the project" />
          <CopyButton text={link} what="the link" />
        </div>
      )}
      {link && people?.ok && (
        <small class="under">
          {isOnlyHere && 'This link works on this computer only. '}
          {!isOpen && 'It opens only for the people above.'}
        </small>
      )}
    </section>
  )
}

const visibility = action((on: boolean) => velloran.vaultSetVisibility(project.peek()!, on ? 'public' : 'private'))
