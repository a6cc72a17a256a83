import { asGiven, flag, options, record, textIfGiven, textOrEmpty, trimmed } from './marks.ts'
import { person, push, request } from './table.ts'

/** What the page can ask about signing in, and the account. */
export const signInChannels = {
  shareAuthStatus: request('share:auth-status', []),
  shareAuthBrowser: request('share:auth-browser', [
    options({ provider: asGiven, email: textIfGiven, addAccount: flag }),
  ]),
  shareAuthBrowserAgain: request('share:auth-browser-again', []),
  shareAuthBrowserCancel: request('share:auth-browser-cancel', []),
  shareAuthLogins: request('share:auth-logins', []),
  shareAuthSwitch: request('share:auth-switch', [textOrEmpty]),
  shareAuthForget: request('share:auth-forget', [asGiven]),
  shareAuthLoginPassword: request('share:auth-login-password', [trimmed, asGiven]),
  shareAuthCodeRequest: request('share:auth-code-request', [trimmed]),
  shareAuthCodeVerify: request('share:auth-code-verify', [trimmed, asGiven]),
  shareAuthResetRequest: request('share:auth-reset-request', [trimmed]),
  shareAuthReset: request('share:auth-reset', [trimmed, textOrEmpty, textOrEmpty]),
  shareAuthSetName: request('share:auth-set-name', [textOrEmpty]),
  shareAuthChangeEmail: request('share:auth-change-email', [trimmed]),
  shareAuthSetLook: request('share:auth-set-look', [textOrEmpty, record]),
  shareAuthTwoFactorSubmit: request('share:auth-2fa-submit', [trimmed]),
  shareAuthTwoFactorCancel: request('share:auth-2fa-cancel', []),
  vaultAccountApi: request('vault:account-api', [person, asGiven, options({ method: asGiven, body: asGiven })]),
  vaultAccountSummary: request('vault:account-summary', []),
  onShareAuthTwoFactorNeeded: push('share:auth-2fa-needed'),
}
