import { showInApp } from '../service-calls/show-in-app.ts'

/** What a person is asked before this machine becomes a runner. */
export type RunnerAsk = {
  confirm: 'runner-on'
  /** The place by its name. */
  place: string
  kind: 'team' | 'project'
  /** Under which name this machine will run. */
  machine: string
  warning: string
}

type RunnerConsent = 'yes' | 'no' | 'unavailable'

let dialog: ((ask: RunnerAsk) => Promise<'yes' | 'no'>) | undefined

/** The dialog of this process, which only the desktop application has; every other one asks through that. */
export function setRunnerConsent(ask: typeof dialog): void {
  dialog = ask
}

export async function askRunnerConsent(ask: RunnerAsk): Promise<RunnerConsent> {
  if (dialog) return (await dialog(ask)) === 'yes' ? 'yes' : 'no'
  const answer = await showInApp(ask)
  if (answer.shown) return answer.yes === true ? 'yes' : 'no'
  // Shown to somebody who did not answer: that is no yes.
  return answer.timedOut ? 'no' : 'unavailable'
}
