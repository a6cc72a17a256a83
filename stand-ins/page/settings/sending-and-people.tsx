import { useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { Refusal } from '../parts/note.tsx'
import { sure } from '../parts/question.tsx'
import { action } from '../state/action.ts'
import { useAnswer } from '../state/answer.ts'
import { project } from '../state/place.ts'
import { current, refreshProjects, take } from '../state/projects.ts'
import { send } from '../state/sending.ts'
import { longDay, sentence, when } from '../words.ts'
import { Option, Switch } from './option.tsx'

/** Sending, who can open the project, and leaving the cloud. */
export function SendingAndPeople() {
  const at = current.value
  if (!at) return null
  const isSent = at.vaultAt !== undefined
  return (
    <>
      <section>
        <h2>Sending</h2>
        <Switch
          title="Send each save at once"
          about="What others send comes down, too."
          on={at.autoPush === true}
          busy={autoPush.busy.value}
          turn={autoPush}
        />
        <Option title="Copy in the cloud" about={isSent ? sentTold() : 'There is none yet.'}>
          <button type="button" disabled={send.busy.value} onClick={() => send()}>
            {send.busy.value ? 'Sending' : 'Send now'}
          </button>
        </Option>
        <Refusal of={autoPush} />
        <Refusal of={send} />
      </section>
      {isSent && <People name={at.name} />}
      {(isSent || at.cloudDeletedAt) && <Leaving />}
    </>
  )
}

function sentTold(): string {
  const { lastPush, hostedAt, unpushedAt } = current.value!
  if (unpushedAt) return lastPush?.error ? sentence(lastPush.error) : 'Some saves are not sent yet.'
  const time = lastPush?.at ?? hostedAt
  return time ? `Everything was sent ${when(time)}.` : 'Everything is sent.'
}

const autoPush = action(async (on: boolean) => {
  const { set, ...state } = await velloran.vaultSetAutoPush(project.peek()!, on)
  take(state)
  return set
})

type Person = { id?: string; name?: string; email?: string; role?: string; badge?: string }

const ROLES: Record<string, string> = { write: 'reads and writes', read: 'reads' }

function People({ name }: { name: string }) {
  const root = project.value!
  const { answer, again } = useAnswer(
    async () => ({ people: await velloran.vaultPeople(root), info: await velloran.vaultShareInfo(root) }),
    [root],
  )
  const { people, info } = answer ?? {}
  const link = info?.hostedUrl
  const isOpen = people?.ok === true && people.publicLink
  return (
    <section>
      <h2>Who can open {name}</h2>
      {people?.ok === false && <Option title={sentence(people.error)} />}
      {(people?.people as Person[] | undefined)?.map(({ id, name: who, email, role, badge }) => (
        <Option key={id} title={who ?? email ?? 'Somebody'} about={email}>
          <span class="soft">{badge === 'owner' ? 'owner' : (ROLES[role ?? ''] ?? role)}</span>
        </Option>
      ))}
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
    </section>
  )
}

const visibility = action((on: boolean) => velloran.vaultSetVisibility(project.peek()!, on ? 'public' : 'private'))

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

/** The copy in the cloud goes; the folder stays. */
function Leaving() {
  const { name, cloudDeletedAt, cloudDeletedUntil } = current.value!
  return (
    <section>
      <h2>Leaving</h2>
      {cloudDeletedAt ? (
        <Option
          title="The copy in the cloud is deleted"
          about={cloudDeletedUntil ? `It can be brought back until ${longDay(cloudDeletedUntil)}.` : false}
        >
          <button type="button" disabled={bringBack.busy.value} onClick={() => bringBack()}>
            {bringBack.busy.value ? 'Bringing it back' : 'Bring it back'}
          </button>
        </Option>
      ) : (
        <Option
          title="Delete the copy in the cloud"
          about="The folder here stays as it is, and the copy can be brought back for a while."
        >
          <button type="button" disabled={deleteThere.busy.value} onClick={() => deleteThere(name)}>
            {deleteThere.busy.value ? 'Deleting it' : 'Delete…'}
          </button>
        </Option>
      )}
      <Refusal of={deleteThere} />
      <Refusal of={bringBack} />
    </section>
  )
}

const deleteThere = action(async (name: string) => {
  const text = 'Nobody can get or send saves then. The folder here stays as it is.'
  if (!(await sure(`Delete the copy of ${name} in the cloud?`, text, 'Delete it'))) return undefined
  const answer = await velloran.vaultDeleteFromCloud(project.peek()!)
  await refreshProjects()
  return answer
})

const bringBack = action(async () => {
  const answer = await velloran.vaultRestoreFromVault(project.peek()!)
  await refreshProjects()
  return answer
})
