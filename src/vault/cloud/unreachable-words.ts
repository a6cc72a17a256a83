/** The `code` of an answer when the vault cannot be reached from this machine. */
export const UNREACHABLE = 'unreachable'
/** The `code` of an answer when the vault could not answer just now. */
export const VAULT_BUSY = 'vault_busy'

export const VAULT_BUSY_PULL =
  'The vault could not answer just now, so nothing was brought down. Try again shortly; your work here is untouched.'
export const VAULT_BUSY_PUSH =
  'The vault could not take this push just now. Your saves are kept here; try again shortly.'
export const UNREACHABLE_PULL =
  'The vault cannot be reached from this machine right now, so nothing was brought down. Your own work is safe and still here.'
export const UNREACHABLE_CHECK =
  'The vault cannot be reached from this machine right now, so what is new there is not known.'

export const UNREACHABLE_CHANGE =
  'The vault cannot be reached from this machine right now, so nothing was changed. Try again once the network is back.'

export function unreachablePush(hadSaves: boolean): string {
  return hadSaves
    ? 'The vault cannot be reached from this machine right now, so nothing was sent. Your saves are kept here and go up with the next push once the network is back.'
    : 'The vault cannot be reached from this machine right now, and there was nothing to send.'
}

/** Stands behind the output of an engine's run that had no token for want of an answer. */
export const TOKEN_UNANSWERED = "the vault's token was not made: the cloud could not answer; try again"
/** The same for people. */
export const CLOUD_SILENT = 'the cloud could not answer just now: try again shortly'
