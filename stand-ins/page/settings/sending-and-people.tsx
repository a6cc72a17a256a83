/*
 * Draws the settings for saving and sending a project, its copy in the cloud and the people who
 * can open it. What is shown is read from `current`, so a change shows once the signal is written
 * anew. The two switches feed their answer into it through `take`; deleting and bringing back call
 * `refreshProjects` instead. All changes run through `action`, which ignores a second press while
 * busy and keeps the refusal that `Refusal` shows.
 */
import { velloran } from '../bridge.ts'
import { Refusal } from '../parts/note.tsx'
import { action } from '../state/action.ts'
import { project } from '../state/place.ts'
import { current, quietTime, refreshProjects, take } from '../state/projects.ts'
import { sure } from '../state/question.ts'
import { send } from '../state/sending.ts'
import { longDay, sentence, when } from '../words.ts'
import { Option, Switch } from './option.tsx'
import { People } from './people.tsx'

/** Saving and sending, who can open the project, and leaving the cloud. */
export function SendingAndPeople() {
  const at = current.value
  if (!at) return null
  // Decides whether the people are drawn at all. `Leaving` is drawn without it too, once
  // `cloudDeletedAt` is set, or a deleted copy could not be brought back from here.
  const isSent = at.vaultAt !== undefined
  return (
    <>
      <section>
        <h2>Saving</h2>
        <Switch
          title="Save by itself"
          about={`Once nothing has changed for ${quietTime(at)}.`}
          on={at.autoVersion === true}
          busy={autoVersion.busy.value}
          turn={autoVersion}
        />
        <Refusal of={autoVersion} />
      </section>
      <section>
        <h2>Sending</h2>
        <Switch
          title="Send each save at once"
          about="What others send comes down, too."
          on={at.autoPush === true}
          busy={autoPush.busy.value}
          turn={autoPush}
        />
        <Option
          title="Copy in the cloud"
          about={isSent ? sentTold() : 'There is none. Once it is sent, you can let others in.'}
        >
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

/**
 * Expects a current project, which `SendingAndPeople` has checked before it calls. Unsent saves
 * come first: with `unpushedAt` set, an older `lastPush` must not read as if everything had gone
 * out.
 */
function sentTold(): string {
  const { lastPush, unpushedAt } = current.value!
  if (unpushedAt) return lastPush?.error ? sentence(lastPush.error) : 'Some saves are not sent yet.'
  return lastPush ? `Everything was sent ${when(lastPush.at)}.` : 'Everything is sent.'
}

const autoVersion = action(async (on: boolean) => {
  // The answer holds the new state of the project and, beside it, `set`. `take` gets the state
  // without `set`, and `set` is returned because `action` looks for `ok: false` in what comes
  // back.
  const { set, ...state } = await velloran.vaultSetAutoVersion(project.peek()!, on)
  take(state)
  return set
})

const autoPush = action(async (on: boolean) => {
  const { set, ...state } = await velloran.vaultSetAutoPush(project.peek()!, on)
  take(state)
  return set
})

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
          <button type="button" disabled={deleteThere.busy.value} onClick={() => askToDelete(name)}>
            {deleteThere.busy.value ? 'Deleting it' : 'Delete…'}
          </button>
        </Option>
      )}
      <Refusal of={deleteThere} />
      <Refusal of={bringBack} />
    </section>
  )
}

/**
 * Stands outside the action, so `deleteThere` is not busy while the question is open, and a "no"
 * leaves nothing to be told.
 */
async function askToDelete(name: string): Promise<void> {
  const text = 'Nobody can get or send saves then. The folder here stays as it is.'
  if (await sure(`Delete the copy of ${name} in the cloud?`, text, 'Delete it')) await deleteThere()
}

const deleteThere = action(async () => {
  const answer = await velloran.vaultDeleteFromCloud(project.peek()!)
  // Awaited before the answer is returned, so the button stays busy until the projects have been
  // read again.
  await refreshProjects()
  return answer
})

const bringBack = action(async () => {
  const answer = await velloran.vaultRestoreFromVault(project.peek()!)
  await refreshProjects()
  return answer
})
