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
