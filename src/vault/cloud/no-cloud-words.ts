import { shellWord } from '../../base/shell-word.ts'

export const REMOTE_GONE = 'remote_gone'
export const REMOTE_GONE_WORDS =
  'This project was removed from the cloud by its owner. Your files and every version are still on this machine.'
/** What the cloud says alike to somebody who was taken off a project and of one that it never had. */
export const KEPT_OFF_WORDS =
  'The cloud does not open this project to you: the account that is signed in here is not on it, or the project is gone. Your files and every version are still on this machine.'
export const SIGNED_OUT = 'signed_out'
export const SIGNED_OUT_WORDS =
  'You are signed out: the sign-in on this machine is no longer valid on the server. Your files and every version are still on this machine.'
export const TAKEN_DOWN_CODE = 'taken_down'

/** Where a copy stands whose cloud copy does not open to this person any more. */
export const NOT_IN_CLOUD = 'no longer in the cloud for you'

/** What a person can do about a project whose cloud copy is gone; each line names its command in one column. */
export function remoteGoneHow(project: string, restoreUntil?: number | null): string[] {
  const name = shellWord(project)
  const restorable = restoreUntil != null && restoreUntil > Date.now()
  return [
    ...(restorable
      ? [nextStep('bring it back, history intact:', `quarn restore ${name}   (until ${dayOf(restoreUntil)})`)]
      : []),
    nextStep('keep it here as a local project:', `quarn disconnect ${name}`),
    nextStep(
      'publish it again as a new cloud copy:',
      restorable ? `quarn republish ${name} --yes --fresh` : `quarn republish ${name} --yes`,
    ),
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

/** A moment's date in sentences for people: its UTC day. */
export function dayOf(at: number): string {
  return new Date(at).toISOString().slice(0, 10)
}

export function deletedLinkWords(restoreUntil?: number | null): string {
  const deleted = "that link's project was deleted"
  if (restoreUntil == null || restoreUntil <= Date.now()) return deleted
  return `${deleted}; \`quarn restore\` on the copy that deleted it brings it back until ${dayOf(restoreUntil)}`
}

/** The `code` of an answer when the vault cannot be reached from this machine. */
export const UNREACHABLE = 'unreachable'
/** The `code` of an answer when the vault could not answer just now. */
export const VAULT_BUSY = 'vault_busy'

export const VAULT_BUSY_PULL =
  'The vault could not answer just now, so nothing was brought down. Try again shortly; your work here is untouched.'
export const UNREACHABLE_PULL =
  'The vault cannot be reached from this machine right now, so nothing was brought down. Your own work is safe and still here.'
export const UNREACHABLE_CHANGE =
  'The vault cannot be reached from this machine right now, so nothing was changed. Try again once the network is back.'

/** Stands behind the output of an engine's run that had no token for want of an answer. */
export const TOKEN_UNANSWERED = "the vault's token was not made: the cloud could not answer; try again"
/** The same for people. */
export const CLOUD_SILENT = 'the cloud could not answer just now: try again shortly'
