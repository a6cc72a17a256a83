/*
 * Answers the page's requests about actions, their runs, secrets and runners. Plain reads go
 * straight to the vault functions. Requests that need a person's consent instead come back as a
 * question with an `act`, and in some cases a `no`, so that nothing is done while the question is
 * open. Where there is nothing to ask, `unasked` wraps the outcome. Starting and approving share
 * `onceSeen`, and both runner switches share `switchRunner`.
 */
import { plainLine } from '../base/plain-text.ts'
import type { Question } from '../base/question.ts'
import { refused } from '../base/refused.ts'
import type { actionsChannels } from '../channels/actions.ts'
import { type HandlersOf, NOT_ALLOWED } from '../channels/table.ts'
import { askToApprove, askToStart } from '../vault/actions/run-question.ts'
import { RUNNER_NOT_CONFIRMED, runnerConsentNeeded, runnerQuestion } from '../vault/actions/runner.ts'
import { type AskedPlace, NOT_PUBLISHED, runnerPlaceOf } from '../vault/actions/runner-place.ts'
import { accountInForce } from '../vault/cloud/credential.ts'
import {
  actionSecretSet,
  actionSecrets,
  actionSecretUnset,
  projectActionRead,
  projectActionSave,
  projectActionsList,
  projectRunLog,
  projectRunsAll,
  projectSaveRunLog,
  projectSaveRuns,
  runnerStart,
  runnerStatus,
  runnerStop,
  serviceLinkState,
  uiAnswer,
} from '../vault/index.ts'
import type { UiAsk } from '../vault/service-calls/show-in-app.ts'
import { inProject, notAProject, unasked } from './wrap-handlers.ts'

/** `onUiAsk` hears the questions of other processes that the page is to show. */
export const actionsHandlers = (onUiAsk: (tell: (question: { id: string; ask: UiAsk }) => void) => unknown) =>
  ({
    vaultActions: projectActionsList,
    vaultActionRead: projectActionRead,
    vaultActionSave: inProject(projectActionSave),
    vaultActionStart: (folder, action, options) => onceSeen(folder, () => askToStart(folder, action, options)),
    vaultActionApprove: (folder, action, options) => onceSeen(folder, () => askToApprove(folder, action, options)),
    vaultRuns: projectRunsAll,
    vaultRunLog: projectRunLog,
    vaultSaveRuns: projectSaveRuns,
    vaultSaveRunLog: projectSaveRunLog,

    vaultRunnerHere: project => runnerStatus({ project }),
    vaultTeamRunnerHere: team => runnerStatus({ team }),
    vaultRunnerSwitch: (project, on, options) => switchRunner({ project }, on, options),
    vaultTeamRunnerSwitch: (team, on, options) => switchRunner({ team }, on, options),

    vaultActionSecrets: actionSecrets,
    // Building the question changes nothing: the secret is written when `act` runs, with the value
    // held in the closure until then.
    vaultActionSecretSet: (place, name, value) => ({
      question: aboutSecret(
        'Give actions the secret',
        name,
        'What they have under this name now is gone then.',
        'Set it',
      ),
      act: () => actionSecretSet(place, name, value),
    }),
    vaultActionSecretUnset: (place, name) => ({
      question: aboutSecret('Delete the secret', name, 'Nobody can read it again.', 'Delete'),
      act: () => actionSecretUnset(place, name),
    }),

    vaultEngineLink: serviceLinkState,
    onUiAsk,
    // The page gets no result from this. A rejected `uiAnswer` ends in the empty catch, as nobody
    // waits for the promise and it would otherwise surface as an unhandled rejection.
    uiDone: (id, answer) => void uiAnswer(id, answer).catch(() => {}),
  }) satisfies HandlersOf<typeof actionsChannels>

/**
 * With the verb 'Delete the secret' and the name TOKEN the text reads 'Delete the secret TOKEN?'.
 * The name is the one part that comes from outside, so it alone passes through `plainLine`.
 */
function aboutSecret(verb: string, name: string, loss: string, yes: string): Question {
  const detail = `${loss} If you did not just ask for this, choose Cancel.`
  return { text: `${verb} ${plainLine(name)}?`, detail, yes }
}

/**
 * `asked` is a function so that its question is not prepared for a folder that `notAProject` turns
 * down.
 */
async function onceSeen(folder: string, asked: () => ReturnType<typeof askToStart>) {
  const refusal = notAProject(folder)
  const read = refusal ? refused(refusal) : await asked()
  // A refusal goes back without a question. Otherwise `read.run` waits as `act`, tied to what was
  // read for this very question.
  return read.ok ? { question: read.question, act: read.run, no: () => NOT_RUN } : unasked(() => read)
}

/**
 * The spread comes first, so the other fields stay those of NOT_ALLOWED and the error alone is
 * replaced.
 */
const NOT_RUN = { ...NOT_ALLOWED, error: 'Not run: you did not allow it.' }

/** Switches this computer on or off as one that runs the actions of a place. */
async function switchRunner(asked: AskedPlace, on: boolean, { name }: { name?: string | undefined }) {
  // Switching off needs no consent, so it skips the checks below.
  if (!on) return unasked(() => runnerStop(asked))
  const place = runnerPlaceOf(asked)
  const needed = place ? await runnerConsentNeeded(place, asked, name) : NOT_PUBLISHED
  if (!needed.ok) return unasked(() => needed)
  // Read before the question is shown: `runnerStart` is then told which account was in force when
  // consent was sought, even if that changes before the answer.
  const agreedAs = accountInForce()
  return {
    question: needed.ask && runnerQuestion(needed.ask),
    async act() {
      // `loop` is taken out of the result and stays on this side; the page gets the remaining
      // fields.
      const { loop: _, ...started } = await runnerStart(place!, { hold: true, name, agreedAs })
      return started
    },
    no: () => RUNNER_NOT_CONFIRMED,
  }
}
