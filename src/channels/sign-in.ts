import { flag, type Mark, options, record, textIfGiven, textOrEmpty, trimmed } from './marks.ts'
import { person, push, request } from './table.ts'

const emailIfGiven: Mark<string | undefined> = sent => textIfGiven(sent)?.trim()
const path: Mark<string> = sent => textIfGiven(sent) ?? ''
const unlessNull: Mark<unknown> = sent => sent ?? undefined
const method: Mark<string> = sent => {
  if (sent && typeof sent !== 'string') throw new Error('the method is no text')
  return textOrEmpty(sent) || 'GET'
}

/** What the page can ask about signing in, and the account. */
export const signInChannels = {
  shareAuthStatus: request('share:auth-status', []),
  shareAuthBrowser: request('share:auth-browser', [
    options({ provider: textOrEmpty, email: emailIfGiven, addAccount: flag }),
  ]),
  shareAuthBrowserAgain: request('share:auth-browser-again', []),
  shareAuthBrowserCancel: request('share:auth-browser-cancel', []),
  shareAuthLogins: request('share:auth-logins', []),
  shareAuthSwitch: request('share:auth-switch', [textOrEmpty]),
  shareAuthForget: request('share:auth-forget', [textOrEmpty]),
  shareAuthLoginPassword: request('share:auth-login-password', [trimmed, textOrEmpty]),
  shareAuthCodeRequest: request('share:auth-code-request', [trimmed]),
  shareAuthCodeVerify: request('share:auth-code-verify', [trimmed, textOrEmpty]),
  shareAuthResetRequest: request('share:auth-reset-request', [trimmed]),
  shareAuthReset: request('share:auth-reset', [trimmed, textOrEmpty, textOrEmpty]),
  shareAuthSetName: request('share:auth-set-name', [textOrEmpty]),
  shareAuthChangeEmail: request('share:auth-change-email', [person, trimmed]),
  shareAuthSetLook: request('share:auth-set-look', [textOrEmpty, record]),
  shareAuthTwoFactorSubmit: request('share:auth-2fa-submit', [trimmed]),
  shareAuthTwoFactorCancel: request('share:auth-2fa-cancel', []),
  vaultAccountApi: request('vault:account-api', [person, path, options({ method, body: unlessNull })]),
  vaultAccountSummary: request('vault:account-summary', []),
  onShareAuthTwoFactorNeeded: push('share:auth-2fa-needed'),
}
