import { flag, type Mark, options, record, textIfGiven, textOrEmpty, trimmed } from './marks.ts'
import { asks, changes, looks, push } from './table.ts'

const emailIfGiven: Mark<string | undefined> = sent => textIfGiven(sent)?.trim()
const path: Mark<string> = sent => textIfGiven(sent) ?? ''
const unlessNull: Mark<unknown> = sent => sent ?? undefined
const method: Mark<string> = sent => {
  if (sent && typeof sent !== 'string') throw new Error('the method is no text')
  return textOrEmpty(sent) || 'GET'
}

/** What the page can ask about signing in, and the account. */
export const signInChannels = {
  shareAuthStatus: looks('share:auth-status', []),
  shareAuthBrowser: asks('share:auth-browser', [
    options({ provider: textOrEmpty, email: emailIfGiven, addAccount: flag }),
  ]),
  shareAuthBrowserAgain: changes('share:auth-browser-again', []),
  shareAuthBrowserCancel: changes('share:auth-browser-cancel', []),
  shareAuthLogins: looks('share:auth-logins', []),
  shareAuthSwitch: asks('share:auth-switch', [textOrEmpty]),
  shareAuthForget: asks('share:auth-forget', [textOrEmpty]),
  shareAuthLoginPassword: asks('share:auth-login-password', [trimmed, textOrEmpty]),
  shareAuthCodeRequest: changes('share:auth-code-request', [trimmed]),
  shareAuthCodeVerify: asks('share:auth-code-verify', [trimmed, textOrEmpty]),
  shareAuthJoin: asks('share:auth-join', [trimmed]),
  shareAuthLeave: asks('share:auth-leave', []),
  shareAuthResetRequest: changes('share:auth-reset-request', [trimmed]),
  shareAuthReset: changes('share:auth-reset', [trimmed, textOrEmpty, textOrEmpty]),
  shareAuthSetName: changes('share:auth-set-name', [textOrEmpty]),
  shareAuthChangeEmail: asks('share:auth-change-email', [trimmed]),
  shareAuthSetLook: changes('share:auth-set-look', [textOrEmpty, record]),
  shareAuthTwoFactorSubmit: changes('share:auth-2fa-submit', [trimmed]),
  shareAuthTwoFactorCancel: changes('share:auth-2fa-cancel', []),
  vaultAccountApi: asks('vault:account-api', [path, options({ method, body: unlessNull })]),
  vaultAccountSummary: looks('vault:account-summary', []),
  onShareAuthTwoFactorNeeded: push('share:auth-2fa-needed'),
}
