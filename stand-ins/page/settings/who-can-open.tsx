/*
 * Lists who can open a project and, for those with the right to it, lets others in, takes them out
 * or opens the project to anybody with the link. One read gathers people, link and rights, and
 * changes call `again` to repeat it. `letIn` fills one of two signals that outlive a redraw:
 * `lines` when the cloud runs on this computer, `written` when it is elsewhere. While somebody
 * invited has yet to come, the read repeats by itself.
 */
import { signal } from '@preact/signals'
import { useEffect, useRef } from 'preact/hooks'
import { frame, velloran } from '../bridge.ts'
import { minute } from '../dates.ts'
import { useAnswer } from '../parts/loading.tsx'
import { Refusal, Unread } from '../parts/notes.tsx'
import { sentence } from '../reword-refusals.ts'
import { action } from '../state/button-action.ts'
import { project } from '../state/place.ts'
import { current } from '../state/projects.ts'
import { sure } from '../state/question.ts'
import { account, accountApi } from '../state/sign-in.ts'
import { CopyButton, Option, ProgramText, Switch } from './option.tsx'

type Person = { id?: string; name?: string; email?: string; role?: string; badge?: string }

/** A cloud that answers with a page lacks what was asked of it. */
const NOT_HERE = 'not_json'
/** Whoever let somebody in may wait for them to come. */
const COMES_MS = 5000
const ROLES: Record<string, string> = { write: 'reads and writes', read: 'reads' }

/** Who can open the project, and the ways to bring others in. */
export function WhoCanOpen({ name }: { name: string }) {
  const root = project.value!
  const { answer, failed, again } = useAnswer(async () => {
    // Asked together, as none needs another's answer. Should one of them throw, the whole read
    // fails and `Unread` offers another try.
    const [people, info, me] = await Promise.all([
      velloran.vaultPeople(root),
      velloran.vaultShareInfo(root),
      velloran.vaultMyRung(root),
    ])
    // Refused rights count as no rights: both stay false, and the form, the "Take out" buttons and
    // the switch for the link are not drawn.
    const mayLetIn = me.ok && me.may?.people === true
    const mayOpen = me.ok && me.may?.access === true
    // Three outcomes: a list, an empty list for those who may not let people in, and undefined
    // where the cloud did not tell. Undefined must not reach `hideTaken`, for which a missing
    // address means that its owner has come.
    const invited = mayLetIn ? await invitedNow(root) : []
    if (invited) hideTaken(invited)
    return { people, info, mayLetIn, mayOpen, invited }
  }, [root, current.value?.hostedUrl, minute.value])
  // The default covers both the time before the first answer and a cloud that did not tell, so the
  // code below can count on a list.
  const { people, info, mayLetIn, mayOpen, invited = [] } = answer ?? {}
  const isAwaited = invited.length > 0
  // Depends on whether anybody is awaited, not on the list itself: going from three to two keeps
  // the same timer, and going to none clears it.
  useEffect(() => {
    if (!isAwaited) return
    // A hidden page skips its turn, but the timer runs on and looks again once the page is back in
    // view.
    const look = setInterval(() => document.hidden || again(), COMES_MS)
    return () => clearInterval(look)
  }, [isAwaited])
  // They stand below, with the way in for them.
  const waiting = [...invited, ...(lines.value ? [lines.value.email] : [])].map(email => email.toLowerCase())
  // Leaves out the addresses that have a row of their own in `LetIn`, or they would stand there
  // twice. Somebody whose address is not told counts as '' here and stays listed.
  const others = (people?.people as Person[] | undefined)?.filter(
    ({ email = '' }) => !waiting.includes(email.toLowerCase()),
  )
  // Both may be undefined. `isMe` therefore checks that the person has an id or address before
  // comparing; otherwise two missing values would match and "(you)" would stand beside a stranger.
  const { userId, email: mine } = (account.value ?? {}) as { userId?: string; email?: string }
  // Only those who manage the project are told the addresses, even their own.
  const isMe = ({ id, email }: Person) => (id ? id === userId : false) || (email ? email === mine : false)
  const link = info?.hostedUrl
  // With such a link `LetIn` gets no `site`, so it offers neither a letter nor the website: nobody
  // elsewhere could follow them.
  const isOnlyHere = link?.startsWith('http://127.0.0.1') === true
  const isOpen = people?.ok === true && people.publicLink
  return (
    <section>
      <h2>Who can open {name}</h2>
      {failed && <Unread why={failed} again={again} />}
      {people?.ok === false && <Option title={sentence(people.error)} />}
      {others?.map(({ id, name: who, email, role, badge }) => (
        <Option key={id} title={`${who ?? email ?? 'Somebody'}${isMe({ id, email }) ? ' (you)' : ''}`} about={email}>
          <span class="soft">{badge === 'owner' ? 'owner' : (ROLES[role ?? ''] ?? role)}</span>
          {mayLetIn && email && !isMe({ id, email }) && badge !== 'owner' && (
            <button
              type="button"
              disabled={takeOut.busy.value}
              onClick={() => takeOut(email, who ?? email).then(again)}
            >
              Take out
            </button>
          )}
        </Option>
      ))}
      <Refusal of={takeOut} />
      {mayLetIn && (
        <LetIn {...{ name, invited }} site={link && !isOnlyHere ? new URL(link).host : undefined} done={again} />
      )}
      {people?.ok && mayOpen && (
        <Switch
          title="Anybody with the link can look"
          about="At earlier versions, too. Nobody can change anything with it."
          on={isOpen}
          busy={visibility.busy.value}
          turn={async on => {
            await visibility(on)
            // Reads again so that the switch shows what the cloud holds, not what was pressed.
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
          {!isOpen && 'The people above find the project in their own Velloran.'}
          {isOpen && !mayOpen && 'Anybody who has it can look.'}
        </small>
      )}
    </section>
  )
}

const visibility = action((on: boolean) => velloran.vaultSetVisibility(project.peek()!, on ? 'public' : 'private'))

/** The lines by which somebody reaches the cloud of this computer. They hold a key of theirs, and go with the settings. */
const lines = signal<{ email: string; text: string; isAwaited?: true } | undefined>()
/** Whoever has come needs them no more. Those for a second computer of somebody who is in stay. */
function hideTaken(invited: string[]): void {
  // Works over two reads. The first that lists the address sets `isAwaited`; a later one without
  // it clears the lines. Lines whose address was never listed keep the mark unset and stay.
  const shown = lines.peek()
  if (!shown) return
  const isAwaited = invited.some(email => isSame(email, shown.email))
  // Changed in place, without writing the signal, because the mark alters nothing on the page and
  // needs no redraw.
  if (isAwaited) shown.isAwaited = true
  else if (shown.isAwaited) lines.value = undefined
}
const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

/** Whose letter is shown. */
const written = signal<string | undefined>()

/** Lets people into the team, and so into all of its projects. `invited`: those who have not come yet. */
function LetIn({ name, site, invited, done }: Given & { invited: string[]; done(): void }) {
  // Clears the lines when this part goes from the page, as the signal lives outside it and would
  // otherwise keep the key.
  useEffect(() => () => void (lines.value = undefined), [])
  const submit = (form: HTMLFormElement) => {
    const email = new FormData(form).get('email')?.toString().trim()
    // Handed to `letIn`, which calls it on success. Emptying the form right after sending would
    // lose the address when it is refused.
    const isIn = () => {
      form.reset()
      done()
    }
    // An entry of blanks satisfies `required` but is empty after `trim`, so it is dropped here.
    if (email) void letIn(email, isIn)
  }
  const back = (email: string) => void takeBack(email).then(done)
  return (
    <>
      {invited
        .filter(email => !isSame(email, lines.value?.email ?? ''))
        .map(email => (
          <Waiting key={email} {...{ name, site, email }} back={() => back(email)} />
        ))}
      {lines.value && <Lines {...lines.value} name={name} back={back} />}
      <Refusal of={takeBack} />
      <form
        class="opt"
        onSubmit={event => {
          event.preventDefault()
          submit(event.currentTarget)
        }}
      >
        <input
          type="text"
          name="email"
          required
          title=""
          placeholder="Somebody's e-mail address"
          aria-label="Somebody's e-mail address"
        />
        <button type="submit" disabled={letIn.busy.value}>
          {letIn.busy.value ? 'Letting them in' : 'Let them in'}
        </button>
      </form>
      <small class="under">
        They can open and change all projects of your team: everything that you send, not this one alone.
      </small>
      <Refusal of={letIn}>
        {site && letIn.refused.value?.code === NOT_HERE && (
          <button type="button" onClick={() => frame.openExternal(`https://${site}`)}>
            Open its website
          </button>
        )}
      </Refusal>
    </>
  )
}

/** `site`: where others get Velloran; absent for a cloud that only this computer reaches. */
type Given = { name: string; site: string | undefined }

/**
 * The letter is built in any case, but shown and sent only where there is a `site` to name in it.
 * Its lines start at the margin because spaces before them would become part of the text.
 */
function Waiting({ name, site, email, back }: Given & { email: string; back(): void }) {
  const letter = `You can work on ${name} with me.

1. Get Velloran from ${site}.
2. Sign in there as ${email}.
3. ${name} is among your projects: press “Get a copy”.`
  // Each part is encoded by itself. A project called "Sand & Sea" becomes "Sand%20%26%20Sea"; a
  // bare "&" would end the subject there, and the line breaks of the letter travel as "%0A".
  const mail = `mailto:${encodeURIComponent(email)}?subject=${encodeURIComponent(name)}&body=${encodeURIComponent(letter)}`
  return (
    <>
      <Option
        title={email}
        about={
          site
            ? 'Nobody has signed in with this address yet. Whoever does comes in.'
            : 'They have not come yet. Let them in again to see lines for them.'
        }
      >
        {site && written.value !== email && (
          <button type="button" onClick={() => (written.value = email)}>
            Write to them
          </button>
        )}
        <Back to={back} />
      </Option>
      {site && written.value === email && (
        <>
          <p class="letter">{letter}</p>
          <div class="row end">
            <CopyButton text={letter} what="the letter" />
            <button type="button" class="main" onClick={() => frame.openExternal(mail)}>
              Send it by e-mail
            </button>
          </div>
        </>
      )}
    </>
  )
}

function Lines({ name, email, text, back }: { name: string; email: string; text: string; back(email: string): void }) {
  const copying = useRef<HTMLDivElement>(null)
  // Brings the row with the copy button into view, as it stands below the text. It runs again for
  // new lines, not for each repeated read, which would pull the page back while somebody scrolls.
  useEffect(() => copying.current?.scrollIntoView({ block: 'nearest' }), [text])
  return (
    <>
      <Option title={email} about="Whoever has these lines comes in. They are shown only now.">
        <Back to={() => back(email)} />
      </Option>
      <ProgramText text={text} label={`Lines for ${email}`} />
      <div class="row end" ref={copying}>
        <small class="grow">
          The cloud of {name} runs on this computer. Others reach it from a terminal, while this computer is on.
        </small>
        <CopyButton text={text} what="the lines" main />
      </div>
    </>
  )
}

const Back = ({ to }: { to(): void }) => (
  <button type="button" disabled={takeBack.busy.value} onClick={to}>
    Take it back
  </button>
)

/** `isIn` is called unless the person thought better of it, or it was refused: the address stays for another try. */
const letIn = action(async (email: string, isIn: () => void) => {
  const root = project.peek()!
  // Goes before the first wait, so lines made for somebody else are not on the page during this
  // try or after its refusal.
  lines.value = undefined
  const here = await velloran.vaultInviteHere(root, email)
  if (here.ok) lines.value = { email, text: here.lines }
  // "not_here" alone leads on to the team's cloud. Another refusal is the final answer, and
  // nothing more is asked.
  const isHere = here.ok || here.code !== 'not_here'
  // Set ahead of the request, so the letter stands open as soon as the next read lists the
  // address.
  if (!isHere) written.value = email
  const answer = isHere ? here : await ofTeam(root, 'members', { method: 'POST', body: { email } })
  if (answer.ok) isIn()
  const isMissing = 'code' in answer && answer.code === NOT_HERE
  // Replaces the words but keeps `code`, by which `LetIn` decides whether to offer the website.
  return isMissing ? { ...answer, error: 'this cloud lets people in on its website' } : answer
})

const takeBack = action(async (email: string) => {
  // The text goes along only if the lines on show belong to this very address. Taking back
  // somebody else's invitation sends none and leaves the lines standing.
  const shown = lines.peek()?.email === email ? lines.peek() : undefined
  const answer = await ofTeam(project.peek()!, 'invited', { method: 'DELETE', body: { email, lines: shown?.text } })
  if (answer.ok && shown) lines.value = undefined
  return answer
})

/**
 * Both functions get the same arguments: the first needs the address, the second the name for its
 * question.
 */
const takeOut = action(
  (email: string, _name: string) => ofTeam(project.peek()!, 'invited', { method: 'DELETE', body: { email } }),
  (_email, name) => {
    const text = 'They are taken off all projects of your team. What they have already stays with them.'
    return sure(`Take ${name} out?`, text, 'Take them out')
  },
)

/** Who was let in and has not come yet. Other clouds may not tell. */
async function invitedNow(root: string): Promise<string[] | undefined> {
  return (await ofTeam(root, 'invited')).invited
}

/**
 * Finds the team through the project's board, then asks about that team. If the board is refused,
 * its refusal is returned with `invited` added as undefined, so callers can read that field from
 * either answer.
 */
async function ofTeam(root: string, what: string, request: { method?: string; body?: unknown } = {}) {
  const board = await velloran.vaultBoard(root)
  if (!board.ok) return { ...board, invited: undefined }
  return accountApi<{ invited: string[] }>(`/api/teams/${board.team.id}/${what}`, request)
}
