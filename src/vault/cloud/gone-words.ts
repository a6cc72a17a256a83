import { shellWord } from '../../base/shell-word.ts'
import { dayOf } from './cloud-words.ts'

export const REMOTE_GONE = 'remote_gone'
export const REMOTE_GONE_WORDS =
  'This project was removed from the cloud by its owner. Your files and every version are still on this machine.'
export const SIGNED_OUT = 'signed_out'
export const SIGNED_OUT_WORDS =
  'You are signed out: the sign-in on this machine is no longer valid on the server. Your files and every version are still on this machine.'
export const TAKEN_DOWN_CODE = 'taken_down'

/** What the engine prints, in one form or another, when a project's cloud copy is gone. */
const GONE_PATTERNS = [
  /Failed to load repository metadata/i,
  /Remote branch does not exist/i,
  /No remote configured/i,
  /failed to load current latest state: Not found/i,
  /Branch \S+ already exists, use switch instead/i,
  /Address not found:\s*[0-9a-f]{32,64}-0{8,}/i,
  /Not found[\s\S]{0,240}Failed to list repositories/i,
  /not authorized for this repository \((?:this project was deleted|this project is not in the cloud|no project in the cloud|repository has no ownership record)/i,
  /cannot create this repository \(this project was deleted/i,
  /this project was deleted from the cloud/i,
  /this project is not in the cloud/i,
]

const TAKEN_DOWN = /taken down under our content policy/i
const MAIN_REFUSED = /main is protected on this project|main takes a save only once its required actions/i

/** The sentence in an output that says the project was taken down, or null. */
export function takenDownWords(output: string): string | null {
  const sentence = output.split(/[\r\n"]/).find(stretch => TAKEN_DOWN.test(stretch))
  return sentence?.trim() ?? null
}

/** Whether an output says that the cloud copy is gone. */
export function remoteGoneWords(output: string): boolean {
  if (output === '' || TAKEN_DOWN.test(output) || MAIN_REFUSED.test(output)) return false
  return GONE_PATTERNS.some(pattern => pattern.test(output))
}

/** What a person can do about a project whose cloud copy is gone; each line names its command in one column. */
export function remoteGoneHow(project: string, restoreUntil?: number | null, now = Date.now()): string[] {
  const name = shellWord(project)
  const restorable = restoreUntil != null && restoreUntil > now
  return [
    ...(restorable
      ? [nextStep('bring it back, history intact:', `quarn restore ${name}   (until ${dayOf(restoreUntil)})`)]
      : []),
    nextStep('keep it here as a local project:', `quarn disconnect ${name}`),
    nextStep('publish it again as a new cloud copy:', `quarn republish ${name} --yes`),
    nextStep('remove this copy from this machine:', `quarn delete ${name} --local --yes`),
  ]
}

/** The refusal for a person whose sign-in is not on the project. */
export function notOnItWords(project: string, verb = 'push'): string {
  return `${verb} needs write on ${project}, and this sign-in is not on it: either the cloud no longer has the project (it was removed, or it is from before your account), or its team has not given you a badge. Nothing was attempted; your files and every version are still on this machine.`
}

export function notOnItHow(project: string): string[] {
  const badge = nextStep('if its team should have you:', 'an admin of the team gives you a badge')
  return [badge, ...remoteGoneHow(project).slice(0, -1)]
}

/** What to do after a sign-in was lost. */
export function signedOutHow(project?: string): string[] {
  const name = project ? ` ${shellWord(project)}` : ''
  return [
    '  sign in again:  quarn auth login',
    `  then push:      quarn push${name}   (a project the cloud no longer has is said so, with the way to publish it again)`,
  ]
}

function nextStep(what: string, how: string): string {
  return `  ${what}`.padEnd(40) + how
}
