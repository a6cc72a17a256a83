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

export type RunnerConsent = 'yes' | 'no' | 'unavailable'

/** Shows the question in the open application; the answer says whether it was shown there, and the person's yes. */
export type AskInApp = (ask: RunnerAsk) => Promise<{ shown?: boolean; yes?: boolean; timedOut?: boolean }>

let dialog: ((ask: RunnerAsk) => Promise<'yes' | 'no'>) | undefined
let inApp: AskInApp | undefined

/** The dialog of this process, which only the desktop application has. */
export function setRunnerConsent(ask: typeof dialog): void {
  dialog = ask
}

/** The way to the person for every other process. */
export function setAskInApp(ask: AskInApp | undefined): void {
  inApp = ask
}

export async function askRunnerConsent(ask: RunnerAsk): Promise<RunnerConsent> {
  if (dialog) return (await dialog(ask)) === 'yes' ? 'yes' : 'no'
  const answer = await inApp?.(ask)
  if (answer?.shown) return answer.yes === true ? 'yes' : 'no'
  // Shown to somebody who did not answer: that is no yes.
  return answer?.timedOut ? 'no' : 'unavailable'
}

export function resetForTests(): void {
  dialog = undefined
  inApp = undefined
}
