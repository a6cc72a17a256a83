import type { Person } from '../channels/person.ts'
import { accountApi } from '../vault/index.ts'
import { allows } from './wrap-handlers.ts'

/** The paths of the account API that a page may use. */
const ACCOUNT_API_ALLOWED = [
  /\/api\/keys(\?(team|project)=[\w-]+)?(&all=1(&after=\d+(:|%3A)[\w-]+)?)?/,
  /\/api\/keys\/(revoke|rotate)/,
  /\/api\/webhooks(\?.*)?/,
  /\/api\/webhooks\/[\w-]+/,
  /\/api\/webhooks\/[\w-]+\/deliveries(\?since=\d+)?/,
  /\/api\/webhooks\/[\w-]+\/(test|redeliver|resend|enable)/,
  /\/api\/auth\/(get-session|update-user|change-password|change-email|send-verification-email)/,
  /\/api\/auth\/two-factor\/(enable|disable|verify-totp|generate-backup-codes)/,
  /\/api\/auth\/(list-sessions|revoke-session|revoke-other-sessions)/,
  /\/api\/auth\/api-key\/(create|list|delete)/,
  /\/api\/me\/(password|connections)/,
  /\/api\/teams(\/[\w-]+)*(\?[\w=&%.-]*)?/,
  /\/api\/vault\/move/,
  /\/api\/account\/delete/,
  /\/api\/account\/summary(\?[\w=&%.-]*)?/,
  /\/api\/billing\/(checkout|portal)/,
  /\/api\/apps(\?[\w=&%.-]*)?/,
  /\/api\/apps\/(connect|check|disconnect|settings)/,
].map(({ source }) => new RegExp(`^${source}$`))

/** What is hard to undo. The person is asked first, since the page alone must not do it. */
const ACCOUNT_API_ASKED: Record<string, string> = {
  '/api/auth/change-email': 'change the email address of your account',
  '/api/auth/change-password': 'change your password',
  '/api/me/password': 'set, change or remove your password',
  '/api/auth/two-factor/disable': 'turn off two-step sign-in',
  '/api/auth/api-key/create': 'make a sign-in key for your account',
  '/api/keys/rotate': 'rotate a key, ending the old one',
  '/api/account/delete': 'delete your account',
}

/** Carries a request of the account page to the cloud, which hears whose it is from the vault: the page never holds that. */
export async function askAccount(person: Person, path: string, request: { method: string; body?: unknown }) {
  if (!ACCOUNT_API_ALLOWED.some(allowed => allowed.test(path))) {
    return refused('not_allowed', `the account bridge does not carry ${path}`)
  }
  const refusal = request.method.toUpperCase() === 'GET' ? undefined : await changeRefusal(person, path)
  return refusal ? refused('not_confirmed', refusal) : accountApi(path, request)
}

/** Asks the person about a request that is hard to undo; answers why it is not sent. */
export async function changeRefusal(person: Person, path: string): Promise<string | undefined> {
  const words = ACCOUNT_API_ASKED[path]
  const detail = 'Your account page in this app asked for it. If you did not just ask for this, choose Cancel.'
  if (!words || (await allows(person, { text: `Allow Velloran to ${words}?`, detail, yes: 'Allow' }))) return undefined
  return `not sent: you did not allow Velloran to ${words}`
}

function refused(error: string, message: string) {
  return { ok: false as const, error, message }
}
