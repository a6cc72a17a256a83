/*
 * Leads a browser through sign-in with forms that all post to one address, and answers the same
 * checks as JSON for programs. The server keeps no session for the pages: each form carries its
 * step and the kept fields along, step picks the check, and next turns the outcome into another
 * question, the first page again or a redirect to the waiting program. That redirect brings a
 * ticket, which the program changes for a credential by showing the word behind its challenge. The
 * JSON routes end in letIn instead.
 */
import { createHash } from 'node:crypto'
import { type Account, accountByEmail, changeAccount } from './accounts.ts'
import { type Cloud, now } from './cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from './http/answer.ts'
import { escaped, page } from './http/page.ts'
import { bearer, byAccount, open, type Route } from './http/routes.ts'
import {
  browserTicket,
  byBrowser,
  byCode,
  byNewAccount,
  byPassword,
  bySecondFactor,
  credentialId,
  endCredential,
  greet,
  lettersFolder,
  type Newcomer,
  newCredential,
  resetPassword,
  type Shown,
  sendCode,
  takeTicket,
} from './sign-in.ts'

/**
 * The pages on which people sign in with their browser, for a program that waits on this computer, and what programs ask
 * themselves. Each way ends with a credential, or with a ticket that a second factor turns into one.
 */
export const signInPage: Route[] = [
  open('site', 'GET', '/sign-in', (cloud, ask) => first(cloud, Object.fromEntries(ask.query))),
  open('site', 'POST', '/sign-in', step),
  open('site', 'GET', '/address/:ticket', takeAddress),
  open('site', 'POST', '/api/sign-in/password', (cloud, ask) =>
    letIn(cloud, ask, byPassword(cloud, text(ask.body.email), String(ask.body.password ?? ''))),
  ),
  open('site', 'POST', '/api/sign-in/send-code', (cloud, ask) => letterSent(cloud, ask, 'sign in')),
  open('site', 'POST', '/api/sign-in/code', (cloud, ask) =>
    letIn(cloud, ask, byCode(cloud, text(ask.body.email), text(ask.body.code))),
  ),
  open('site', 'POST', '/api/sign-in/second-factor', (cloud, ask) =>
    letIn(cloud, ask, bySecondFactor(cloud, text(ask.body.ticket), text(ask.body.code))),
  ),
  open('site', 'POST', '/api/sign-in/browser', (cloud, ask) =>
    letIn(cloud, ask, byBrowser(cloud, text(ask.body.ticket), challengeOf(text(ask.body.word)))),
  ),
  open('site', 'POST', '/api/new-password/send-code', (cloud, ask) => letterSent(cloud, ask, 'new password')),
  open('site', 'POST', '/api/new-password', (cloud, { body }) => {
    // A password that is refused does not use up the code, since resetPassword looks at the
    // password first.
    const reset = resetPassword(cloud, text(body.email), text(body.code), String(body.password ?? ''))
    return reset.ok ? ok() : refuse(400, reset.code, reset.error)
  }),
  byAccount('site', 'POST', '/api/sign-out', (cloud, ask, { id }) => {
    // Ends just the credential that came with this request; others of the account go on working.
    endCredential(cloud.state, id, credentialId(bearer(ask)!))
    return ok()
  }),
]

type Fields = Record<string, unknown>

/** What goes along from page to page: where the program waits, and how it knows the sign-in for its own. */
const KEPT = ['back', 'state', 'challenge'] as const

/**
 * Fields come from the query at first and from the posted form later, so back is checked here each
 * time. After a problem the address is filled in again but the passwords are not, and a failed
 * "new" step leaves its part of the page open, so that the person finds their form.
 */
function first(cloud: Cloud, fields: Fields, problem = ''): Answer {
  if (!isHere(text(fields.back))) return page(400, 'Nobody waits for this sign-in', '<p>Begin it in Velloran.</p>')
  const body = `${said(problem)}
${form(
  fields,
  'password',
  `${email(fields)}
${input('password', 'Password', 'type="password" autocomplete="current-password"')}
<button>Sign in</button><button name="step" value="letter" formnovalidate>Send me a code instead</button>`,
)}
<details${text(fields.step) === 'new' ? ' open' : ''}><summary>I have no account yet</summary>
${form(
  fields,
  'new',
  `${input('name', 'Your name', 'autocomplete="name" required')}
${email(fields)}
${input('password', 'A new password', 'type="password" autocomplete="new-password" minlength="8" required')}
<button>Make my account</button>`,
)}</details>
<p><small>This cloud runs on your computer and sends no mail. Its letters lie in ${escaped(lettersFolder(cloud))}</small></p>`
  return page(problem ? 401 : 200, 'Sign in to Velloran', body)
}

function step(cloud: Cloud, { body: fields }: Ask): Answer {
  const [address, password, code] = [text(fields.email), String(fields.password ?? ''), text(fields.code)]
  // The letter button sends its step after the hidden "password" of the same form, so its case is
  // reached only if the later value wins. "password" itself has no case and falls to the default.
  switch (fields.step) {
    case 'letter':
      sendCode(cloud, 'sign in', address)
      // The same page comes whether or not sendCode found an account, so it does not tell which
      // addresses have one.
      return askCode(fields, 'code', newestLetter(cloud))
    case 'code':
      return next(cloud, fields, byCode(cloud, address, code))
    case 'proof':
      return next(cloud, fields, bySecondFactor(cloud, text(fields.ticket), code))
    case 'new': {
      const greeted = greet(cloud, newcomer(fields))
      return greeted.ok ? askCode(fields, 'welcome', newestLetter(cloud)) : first(cloud, fields, greeted.error)
    }
    case 'welcome':
      return next(cloud, fields, byNewAccount(cloud, newcomer(fields), code))
    default:
      return next(cloud, fields, byPassword(cloud, address, password))
  }
}

/**
 * Escaped here because input puts its label into the page as it stands.
 */
const newestLetter = (cloud: Cloud) => `The code from the newest letter in ${escaped(lettersFolder(cloud))}`
const newcomer = ({ name, email, password }: Fields): Newcomer => ({
  name: text(name),
  email: text(email),
  password: String(password ?? ''),
})

function next(cloud: Cloud, fields: Fields, shown: Shown): Answer {
  // Must come before the general refusal below: a mistyped code asks again at the same step, with
  // the ticket or address kept, while a wrong password or a ticket that is over leads back to the
  // first page.
  if (!shown.ok && shown.code === 'wrong_code') {
    return askCode(fields, String(fields.step), 'The code', shown.error)
  }
  if (!shown.ok) return first(cloud, fields, shown.error)
  // A Shown with a ticket holds the account too, so this has to be asked before the account is
  // used; otherwise the second factor would be skipped.
  if ('ticket' in shown) {
    return askCode({ ...fields, ticket: shown.ticket }, 'proof', 'The code that your authenticator shows')
  }
  const back = text(fields.back)
  // Checked again because back is a posted field, and the ticket about to be made goes wherever it
  // points.
  if (!isHere(back)) return first(cloud, fields)
  const address = new URL(back)
  address.searchParams.set('ticket', browserTicket(cloud, shown.account, text(fields.challenge)))
  address.searchParams.set('state', text(fields.state))
  return { status: 303, headers: { location: address.href } }
}

/** Only a program on the person's own computer gets them back. */
function isHere(address: string): boolean {
  return /^http:\/\/127\.0\.0\.1:\d+\//.test(address)
}

function askCode(fields: Fields, step: string, label: string, problem = ''): Answer {
  // A new account needs its name and password once more at the "welcome" step, because greet
  // checks the password without storing it.
  const names = step === 'welcome' ? ['email', 'name', 'password'] : ['email', 'ticket']
  const kept = names.map(name => hidden(name, fields[name])).join('')
  const asked = input('code', label, 'inputmode="numeric" autocomplete="one-time-code" required autofocus')
  const body = `${said(problem)}${form(fields, step, `${kept}${asked}<button>Go on</button>`)}`
  return page(problem ? 401 : 200, 'Sign in to Velloran', body)
}

function form(fields: Fields, step: string, body: string): string {
  const kept = KEPT.map(name => hidden(name, fields[name])).join('')
  return `<form method="post" action="/sign-in">${kept}${hidden('step', step)}${body}</form>`
}

const said = (problem: string) => (problem ? `<p role="alert">${escaped(problem)}</p>` : '')
const hidden = (name: string, value: unknown) =>
  `<input type="hidden" name="${name}" value="${escaped(String(value ?? ''))}">`
const input = (name: string, label: string, more: string) => `<label>${label}<input name="${name}" ${more}></label>`
const email = (fields: Fields) =>
  input(
    'email',
    'E-mail address',
    `type="email" autocomplete="username" required value="${escaped(text(fields.email))}"`,
  )

/** Somebody opened the link of a letter: the address that it was sent to is theirs. */
function takeAddress(cloud: Cloud, ask: Ask): Answer {
  // Takes the ticket before anything else is checked, so a link works once, even if it is then
  // refused.
  const proof = takeTicket(cloud.state, 'address', ask.params.ticket!, now(cloud))
  const email = proof?.fields.email
  const holder = email && accountByEmail(cloud.state, email)
  // Another account may have come to hold the address since the letter was written; then it stays
  // there. The account's own address may be proved again.
  if (!proof || !email || (holder && holder.id !== proof.account)) {
    return page(410, 'This link is over', '<p>Ask for another letter in Velloran.</p>')
  }
  changeAccount(cloud.state, proof.account, { email, verified: true })
  return page(200, 'Thank you', `<p>${escaped(email)} is the address of your account.</p>`)
}

function letIn(cloud: Cloud, ask: Ask, shown: Shown): Answer {
  if (!shown.ok) return refuse(401, shown.code, shown.error)
  // As in next, the ticket is looked for first, so no credential is made before the second factor
  // is shown.
  if ('ticket' in shown) return ok({ secondFactor: shown.ticket })
  return ok(session(cloud, shown.account, text(ask.headers['x-velloran-client'])))
}

/** The credential that a program gets for somebody who showed who they are. */
function session(cloud: Cloud, { id, name, email, image, verified }: Account, client: string) {
  // The credentials table keeps a hash of the token, so this answer is where the program gets to
  // know it.
  const token = newCredential(cloud.state, id, { kind: 'session', label: client })
  return { token, user: { id, name, email, image, emailVerified: verified } }
}

function letterSent(cloud: Cloud, ask: Ask, purpose: 'sign in' | 'new password'): Answer {
  sendCode(cloud, purpose, text(ask.body.email))
  return ok()
}

function challengeOf(word: string): string {
  // byBrowser compares plain strings, so the program must have begun with exactly this form of its
  // word's hash: base64url without padding, 43 characters.
  return createHash('sha256').update(word).digest('base64url')
}
