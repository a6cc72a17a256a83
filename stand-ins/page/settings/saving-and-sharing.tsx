/*
 * Puts together the sections for saving, sending, letting others in and leaving the cloud, and
 * leaves out those that do not fit the project's state. The two switches hand the state that comes
 * back from the bridge to `take`, while keeping it here alone, deleting and bringing back read the
 * projects and the cloud again. Without a current project nothing is shown, and `sentTold` and
 * `LeaveCloud` rely on that when they read `current`.
 */
import { type Project, velloran } from '../bridge.ts'
import { longDay, when } from '../dates.ts'
import { SendRefused } from '../parts/get-and-send.tsx'
import { useAnswer } from '../parts/loading.tsx'
import { Refusal } from '../parts/notes.tsx'
import { sentence } from '../reword-refusals.ts'
import { action } from '../state/button-action.ts'
import { checkCloud, isKeptOff, onlyReads, send } from '../state/get-and-send.ts'
import { project } from '../state/place.ts'
import { current, quietTime, refreshProjects, take } from '../state/projects.ts'
import { sure } from '../state/question.ts'
import { Option, Switch } from './option.tsx'
import { WhoCanOpen } from './who-can-open.tsx'

/** Saving and sending, who can open the project, and leaving the cloud. */
export function SavingAndSharing() {
  const at = current.value
  if (!at) return null
  // A project that does not count as sent can still have a deleted copy in the cloud, so the
  // section with the way back also hangs on `cloudDeletedAt`.
  const isSent = at.vaultAt !== undefined
  // Either reason takes away the button for sending and offers to keep the project here alone.
  // Only the second also hides who can open it.
  const isClosed = at.remoteGoneAt !== undefined || isKeptOff()
  return (
    <>
      <SaveByItself of={at} />
      <section>
        <h2>Sending</h2>
        <Switch
          title={onlyReads.value ? 'Get what others send by itself' : 'Send each save at once'}
          about={onlyReads.value ? undefined : 'What others send comes down, too.'}
          on={at.autoPush === true}
          busy={autoPush.busy.value}
          turn={autoPush}
        />
        {/* One that was deleted is told of below, with the way back. */}
        {!(at.cloudDeletedUntil! > Date.now()) && (
          <Option
            title="Copy in the cloud"
            about={isSent ? sentTold() : 'There is none. Once it is sent, you can let others in.'}
          >
            {(!isSent || at.unpushedAt || send.busy.value) && !onlyReads.value && !isClosed && (
              <button type="button" disabled={send.busy.value} onClick={() => send()}>
                {send.busy.value ? 'Sending' : 'Send now'}
              </button>
            )}
            {isClosed && (
              <button type="button" disabled={keepHere.busy.value} onClick={() => keepHere()}>
                Keep it here alone
              </button>
            )}
          </Option>
        )}
        <Refusal of={keepHere} />
        <Refusal of={autoPush} />
        <SendRefused />
      </section>
      {isSent && !isKeptOff() && <WhoCanOpen name={at.name} />}
      {(isSent || at.cloudDeletedAt) && <LeaveCloud />}
    </>
  )
}

/** Whether and when the project saves what changed without being asked. */
function SaveByItself({ of }: { of: Project }) {
  return (
    <section>
      <h2>Saving</h2>
      <Switch
        title="Save by itself"
        about={`Once nothing has changed for ${quietTime(of)}.`}
        on={of.autoVersion === true}
        busy={autoVersion.busy.value}
        turn={autoVersion}
      />
      <Refusal of={autoVersion} />
    </section>
  )
}

/**
 * Splits the answer: `set` is returned as the outcome, and what remains is the project's state for
 * `take`.
 */
const autoVersion = action(async (on: boolean) => {
  const { set, ...state } = await velloran.vaultSetAutoVersion(project.peek()!, on)
  take(state)
  return set
})

/**
 * The order of the tests matters. A copy that no longer opens goes before the right to read only,
 * and that goes before unsent saves, so nobody who only reads is told of saves to send.
 */
function sentTold(): string {
  const { lastPush, unpushedAt, remoteGoneAt } = current.value!
  if (remoteGoneAt || isKeptOff())
    return 'It does not open to you any more. Kept here alone, the project can be sent anew, as your own.'
  if (onlyReads.value) return 'You can read it, and send nothing to it.'
  // An error of the last sending is told only while saves are waiting; once `unpushedAt` is gone,
  // an old error no longer shows.
  if (unpushedAt) return lastPush?.error ? sentence(lastPush.error) : 'Some saves are not sent yet.'
  return lastPush ? `Everything was sent ${when(lastPush.at)}.` : 'Everything is sent.'
}

/** With all its saves. Another cloud, such as one's own after a visit at somebody else's, can then have it. */
const keepHere = action(async () => {
  const answer = await velloran.vaultDisconnectCloud(project.peek()!)
  // Both are waited for, so the action does not end before the projects and the cloud were read
  // again.
  await Promise.all([refreshProjects(), checkCloud()])
  return answer
})

/**
 * It serves those who only read as well; for them the same setting is worded as getting what
 * others send.
 */
const autoPush = action(async (on: boolean) => {
  const { set, ...state } = await velloran.vaultSetAutoPush(project.peek()!, on)
  take(state)
  return set
})

/** The copy in the cloud goes; the folder stays. */
function LeaveCloud() {
  const { cloudDeletedAt, cloudDeletedUntil, remoteGoneAt, rung } = current.value!
  const root = project.value!
  // Until this is answered `me` is undefined, and so is `mayDelete`: the button for deleting stays
  // away until the rights are known.
  const { answer: me } = useAnswer(() => velloran.vaultMyRung(root), [root])
  // Whoever may not, or has it no more, is not asked either. Where nobody can tell, the cloud will.
  const mayDelete = me?.ok ? me.may.delete : me && !remoteGoneAt
  // What others closed to this person counts as deleted once it was kept here alone.
  const isOthers = cloudDeletedUntil === undefined && rung?.role === null
  // While the copy is not deleted, the rights decide. If they came back refused, the section still
  // shows, unless `remoteGoneAt` is set. Once the copy is deleted the rights no longer count, and
  // the section goes only if there is no date until which it can be brought back and the role is
  // null.
  if (cloudDeletedAt ? isOthers : !mayDelete) return null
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
          <button type="button" disabled={deleteThere.busy.value} onClick={() => deleteThere()}>
            {deleteThere.busy.value ? 'Deleting it' : 'Delete it'}
          </button>
        </Option>
      )}
      <Refusal of={deleteThere} />
      <Refusal of={bringBack} />
    </section>
  )
}

/**
 * The question is declared further down, which works because function declarations are hoisted.
 */
const deleteThere = action(async () => {
  const answer = await velloran.vaultDeleteFromCloud(project.peek()!)
  await Promise.all([refreshProjects(), checkCloud()])
  return answer
}, askToDelete)

function askToDelete(): Promise<boolean> {
  const text = 'Nobody can get or send saves then. The folder here stays as it is.'
  return sure(`Delete the copy of ${current.peek()?.name} in the cloud?`, text, 'Delete it')
}

/**
 * Needs no yes beforehand, unlike `deleteThere`.
 */
const bringBack = action(async () => {
  const answer = await velloran.vaultRestoreFromVault(project.peek()!)
  await Promise.all([refreshProjects(), checkCloud()])
  return answer
})
