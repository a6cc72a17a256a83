import { asFields } from '../base/json-of.ts'
import { plainLine } from '../base/plain-text.ts'
import type { Question } from '../base/question.ts'
import { accountApi } from '../vault/index.ts'
import { unasked } from './wrap-handlers.ts'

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

/** Changes that take nothing from the person and give nobody anything. All others need their yes. */
const HARMLESS = [
  /POST \/api\/auth\/(update-user|send-verification-email|two-factor\/verify-totp)/,
  /POST \/api\/webhooks\/[\w-]+\/(test|redeliver|resend)/,
  /POST \/api\/apps\/check/,
  // What they buy, they see on the page of whoever takes the money.
  /POST \/api\/billing\/(checkout|portal)/,
  // Whoever was let into a team by mistake is let in again.
  /DELETE \/api\/teams\/[\w-]+\/invited/,
].map(({ source }) => new RegExp(`^${source}$`))

/** What a question calls them. */
const ACCOUNT_API_ASKED: [RegExp, words: string | ((body: Record<string, unknown>) => string)][] = [
  [/\/api\/auth\/change-email/, 'change the email address of your account'],
  [/\/api\/auth\/change-password/, 'change your password'],
  [/\/api\/me\/password/, 'set, change or remove your password'],
  [/\/api\/auth\/two-factor\/enable/, 'turn on two-step sign-in'],
  [/\/api\/auth\/two-factor\/disable/, 'turn off two-step sign-in'],
  [/\/api\/auth\/api-key\/create/, 'make a sign-in key for your account'],
  [/\/api\/auth\/(revoke-session|revoke-other-sessions)/, 'end a sign-in of yours'],
  [/\/api\/keys\/rotate/, 'rotate a key, ending the old one'],
  [/\/api\/account\/delete/, 'delete your account'],
  [
    /\/api\/teams\/[\w-]+\/members/,
    ({ email }) => `let ${plainLine(email) || 'somebody'} into all projects of your team`,
  ],
  [/\/api\/vault\/move/, 'give a project to another team'],
]

/** Carries a request of the account page to the cloud, which hears whose it is from the vault: the page never holds that. */
export function askAccount(path: string, request: { method: string; body?: unknown }) {
  if (!ACCOUNT_API_ALLOWED.some(allowed => allowed.test(path))) {
    return unasked(() => refused('not_allowed', `the account bridge does not carry ${path}`))
  }
  const act = () => accountApi(path, request)
  const method = request.method.toUpperCase()
  if (method === 'GET' || HARMLESS.some(harmless => harmless.test(`${method} ${path}`))) return unasked(act)
  const { question, no } = accountChange(path, request.body, method)
  return { question, act, no: () => refused('not_confirmed', no) }
}

/** What the person is asked before a change of their account, and what the page hears after a no. */
export function accountChange(path: string, body: unknown, method = 'POST'): { question: Question; no: string } {
  const [, known = `change your account (${method} ${path})`] =
    ACCOUNT_API_ASKED.find(([asked]) => new RegExp(`^${asked.source}(\\?|$)`).test(path)) ?? []
  const words = typeof known === 'string' ? known : known(asFields(body))
  const detail = 'Your account page in this app asked for it. If you did not just ask for this, choose Cancel.'
  return {
    question: { text: `Allow Velloran to ${words}?`, detail, yes: 'Allow' },
    no: `not sent: you did not allow Velloran to ${words}`,
  }
}

function refused(error: string, message: string) {
  return { ok: false as const, error, message }
}
