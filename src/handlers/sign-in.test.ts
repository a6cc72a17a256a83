/*
 * Plays signing in through the page's channels, against a cloud started for these tests and with a
 * browser window whose forms are filled in by script. The tests build on each other and have to
 * run in order: the first makes Ann's account, the second turns on her second factor and keeps its
 * `secret`, and later ones sign in with codes made from it. The page, the browser, `opened` and
 * `installed` are shared, so each test starts from what the earlier ones left behind.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { askingPage } from '../../test/support/asking-page.ts'
import { authenticatorCode } from '../../test/support/authenticator.ts'
import { startCloud } from '../../test/support/cloud.ts'
import { become, newPerson } from '../../test/support/person.ts'
import { testDesktop } from '../../test/support/test-desktop.ts'
import { signInChannels } from '../channels/sign-in.ts'
import { signInHandlers } from './sign-in.ts'
import type { SignInModule } from './sign-in-module.ts'

const cloud = await startCloud()
const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...cloud.env } })
/**
 * Imported here and not at the top, because a static import would load the module before `become`
 * has put the environment of Ann and the cloud in place.
 */
const module: SignInModule = await import('../../tool/cli-auth.ts')

const { desktop, close } = await testDesktop()
afterAll(close)
const browser = desktop.openWindow({ bounds: { width: 800, height: 700 }, look: 'plain', shown: true })
/**
 * The page load under way, if there is one. `inBrowser` waits for it once and clears it, so no
 * script runs in a page that is about to be replaced.
 */
let loaded: Promise<void> | undefined
/**
 * Asks again and again, since the next page appears some time after a form was sent. `?.` covers
 * the moment when there is no body yet.
 */
const reads = (text: string) =>
  expect.poll(async () => String(await browser.page.run('eval', 'document.body?.innerText'))).toContain(text)
/** Does something in the browser's page, after which the next one is to say this. */
async function inBrowser(script: string, next: string): Promise<void> {
  await loaded
  loaded = undefined
  // The `0` at the end makes the script give back a plain number, whatever its last statement
  // yields.
  await browser.page.run('eval', `${script}; 0`)
  await reads(next)
}

const page = askingPage()
/**
 * A later test puts a function here that opens nothing. The handlers call it through an arrow
 * function, so they use whichever is set at that moment.
 */
let opened = (address: string): unknown => {
  // One that is opened again takes the place of the first.
  loaded = browser.page.load(address).catch(() => {})
  return loaded
}
/**
 * Read anew at each call, so a test can take the module away or put in one that can do less.
 */
let installed: Partial<SignInModule> = module
page.has(
  signInChannels,
  signInHandlers({
    module: async () => installed,
    quarn: async () => ({ ok: true }),
    openInBrowser: async address => opened(address),
    comeForward: async () => 'front',
  }),
)

const ANN = 'ann@example.com'
const BOB = 'bob@example.com'
const PASSWORD = 'hunter22'

test('a new person makes an account in their browser, and Velloran has it', async () => {
  expect(await page.ask('share:auth-status')).toEqual({ available: true, signedIn: false })
  // No sign-in is under way, so there is no address to open again. The same question is answered
  // with true once one waits in the browser.
  expect(await page.ask('share:auth-browser-again')).toEqual({ ok: false })
  // Not awaited, because the answer comes only after the steps in the browser. The blanks around
  // the address are gone from the result.
  const signingIn = page.ask('share:auth-browser', { email: ` ${ANN} ` })
  await reads('I have no account yet')
  expect(await page.ask('share:auth-browser-again')).toEqual({ ok: true })
  // The last form on the page makes a new account; the first one, which a later test uses, is for
  // people who have one.
  await inBrowser(
    `const form = [...document.forms].at(-1)
    form.elements.name.value = 'Ann'
    form.elements.password.value = '${PASSWORD}'
    form.submit()`,
    'The code from the newest letter',
  )
  // The first six digits in a row in Ann's letter are the code. If there are none, the test breaks
  // off here.
  const code = /\d{6}/.exec(cloud.letter(ANN))![0]
  await inBrowser(
    `document.forms[0].elements.code.value = '${code}'; document.forms[0].submit()`,
    'Velloran is in front of you again',
  )
  expect(await signingIn).toEqual({ ok: true, email: ANN, name: 'Ann', via: 'browser' })
  expect(await page.ask('share:auth-status')).toMatchObject({ signedIn: true, email: ANN, name: 'Ann' })
  expect(await page.ask('vault:account-summary')).toMatchObject({ ok: true, signedIn: true })
})

/** The code that Ann's authenticator shows so many half minutes from now; each counts once. */
let secret = ''
/**
 * Reads `secret` when it is called, so it is of use only after the next test has filled it. The
 * tests take the steps -1, 0 and 1 once each, so no code is used twice.
 */
const proof = (steps: number) => authenticatorCode(secret, steps)

test('the account page turns on a second factor, but nothing that the person does not allow', async () => {
  const ask = (path: string, method?: string, body?: object) => page.ask('vault:account-api', path, { method, body })
  const enable = () => ask('/api/auth/two-factor/enable', 'post', { password: PASSWORD })
  // The first try meets a no and nothing is turned on. With yes the same request goes through, and
  // its answer brings the `totpURI` that holds the secret.
  expect(await enable()).toMatchObject({ ok: false, error: 'not_confirmed' })
  page.says.yes = () => true
  const begun = await enable()
  page.says.yes = () => false
  // From here the answer is no again and the list of questions is empty. The proof below still
  // goes through, and the list later holds only the two questions about turning it off, so the
  // proof was sent without asking.
  page.asked.length = 0
  secret = new URL(String(begun.totpURI)).searchParams.get('secret')!
  expect(await ask('/api/auth/two-factor/verify-totp', 'POST', { code: proof(-1) })).toMatchObject({ ok: true })
  const words = 'not sent: you did not allow Velloran to turn off two-step sign-in'
  const refused = { ok: false, error: 'not_confirmed', message: words }
  // Small letters in the method make no difference, and neither does DELETE: both are asked about
  // and refused.
  for (const method of ['post', 'DELETE']) expect(await ask('/api/auth/two-factor/disable', method)).toEqual(refused)
  expect(await ask('/api/auth/get-session')).toMatchObject({ user: { twoFactorEnabled: true } })
  // None of these is on the list of allowed requests: a bare colon in the query, capitals, a dot
  // in the team's name, another path, and a line break at the end. The query with its colon
  // written as %3A goes through after the loop.
  for (const path of ['/api/keys?team=a&after=1:b', '/API/keys', '/api/teams/a.b', '/api/runs', '/api/keys\n']) {
    expect(await ask(path), path).toMatchObject({ ok: false, error: 'not_allowed' })
  }
  expect(await ask('/api/keys?team=a&all=1&after=1%3Ab')).toMatchObject({ ok: true })
  // A method that is not text makes the call throw instead of giving an answer with `ok: false`.
  await expect(page.ask('vault:account-api', '/api/keys', { method: 5 })).rejects.toThrow('no text')
  const question = { text: 'Allow Velloran to turn off two-step sign-in?' }
  // `splice(0)` hands over the questions and empties the list at once, so the check further down
  // sees only newer ones. The reading requests above have added none.
  expect(page.asked.splice(0)).toMatchObject([question, question])
  // Whatever else changes something is asked about, too, and says whom it is about.
  expect(await ask('/api/teams/t1/members', 'POST', { email: BOB })).toMatchObject({ error: 'not_confirmed' })
  expect(await ask('/api/apps/connect', 'POST', {})).toMatchObject({ error: 'not_confirmed' })
  expect(page.asked).toMatchObject([
    { text: `Allow Velloran to let ${BOB} into all projects of your team?` },
    { text: 'Allow Velloran to change your account (POST /api/apps/connect)?' },
  ])
  // The page has another way to ask for this one.
  expect(await page.ask('share:auth-change-email', BOB)).toMatchObject({ ok: false, code: 'not_confirmed' })
})

test('a password alone signs nobody in who has a second factor', async () => {
  const signIn = (password: string) => page.ask('share:auth-login-password', ` ${ANN} `, password)
  expect(await signIn('wrong one')).toMatchObject({ ok: false, code: 'wrong_password', status: 401 })
  // What was heard adds up, so the lengths 1 to 4 below count the prompts of this test one after
  // the other.
  const needed = () => page.heard('share:auth-2fa-needed')
  const older = signIn(PASSWORD)
  // Waits until the first sign-in stands at its prompt, so that it is surely the older one when
  // the next begins.
  await expect.poll(needed).toHaveLength(1)
  const newer = signIn(PASSWORD)
  // Only one prompt can wait for a code. The older sign-in ends with an error at once and does not
  // hang.
  expect(await older).toMatchObject({ ok: false, error: 'superseded by a newer sign-in' })
  await expect.poll(needed).toHaveLength(2)
  // Here `ok: true` means only that a waiting sign-in took the code, not that it was right. The
  // wrong code shows in the third prompt, which has `retry` and an error.
  expect(await page.ask('share:auth-2fa-submit', '000000')).toEqual({ ok: true })
  await expect.poll(needed).toHaveLength(3)
  expect(needed().at(-1)).toMatchObject({ email: ANN, retry: true, error: expect.stringContaining('wrong') })
  expect(await page.ask('share:auth-2fa-submit', ` ${proof(0)} `)).toEqual({ ok: true })
  expect(await newer).toEqual({ ok: true, email: ANN, name: 'Ann' })
  // The right code has ended the waiting, so a further one finds no prompt.
  expect(await page.ask('share:auth-2fa-submit', '1')).toMatchObject({ error: 'no two-factor prompt is waiting' })

  const cancelled = signIn(PASSWORD)
  await expect.poll(needed).toHaveLength(4)
  // The cancel itself succeeds; it is the waiting sign-in that answers with the failure.
  expect(await page.ask('share:auth-2fa-cancel')).toEqual({ ok: true })
  expect(await cancelled).toMatchObject({ ok: false, error: 'two-factor entry was cancelled' })
})

test('in the browser, the second factor is asked there', async () => {
  // An earlier test left the answer at no.
  page.says.yes = () => true
  const signingIn = page.ask('share:auth-browser', { email: ANN, addAccount: true })
  await reads('I have no account yet')
  await inBrowser(
    `document.forms[0].elements.password.value = '${PASSWORD}'; document.forms[0].submit()`,
    'authenticator',
  )
  await inBrowser(
    `document.forms[0].elements.code.value = '${proof(1)}'; document.forms[0].submit()`,
    'You are signed in',
  )
  expect(await signingIn).toMatchObject({ ok: true, email: ANN })
})

test('several accounts lie side by side, and the page sees none of their keys', async () => {
  cloud.account('Bob')
  expect(await page.ask('share:auth-code-request', BOB)).toEqual({ ok: true })
  const code = /\d{6}/.exec(cloud.letter(BOB))![0]
  // What is made from then on would be his.
  page.says.yes = () => false
  // The question comes before the code is used up: after this no, the same code still signs Bob in
  // below. Only the try after that finds it spent.
  expect(await page.ask('share:auth-code-verify', BOB, code)).toMatchObject({ code: 'not_confirmed' })
  expect(page.asked.at(-1)).toMatchObject({ text: `Sign in as ${BOB} in place of ${ANN}?` })
  expect(await page.ask('share:auth-forget', ANN)).toMatchObject({ code: 'not_confirmed' })
  page.says.yes = () => true
  expect(await page.ask('share:auth-code-verify', BOB, code)).toEqual({ ok: true, email: BOB, name: 'Bob' })
  expect(await page.ask('share:auth-code-verify', BOB, code)).toMatchObject({ ok: false, code: 'wrong_code' })
  expect(await page.ask('share:auth-set-look', ANN, { colour: 'red' })).toEqual({ ok: true })
  const listed = await page.ask('share:auth-logins')
  expect(listed).toMatchObject({
    ok: true,
    logins: [
      { email: BOB, current: true },
      { email: ANN, current: false, look: { colour: 'red' } },
    ],
  })
  // Bob is the current account now, so this is his token. It must not show up in the list, and it
  // serves again below to see whether his session has ended.
  const { token } = JSON.parse(readFileSync(join(ann.userData, 'cli-token.json'), 'utf8'))
  expect(JSON.stringify(listed)).not.toContain(token)

  expect(await page.ask('share:auth-switch', ANN)).toMatchObject({ ok: true, email: ANN })
  expect(await page.ask('share:auth-set-name', 'Anna')).toEqual({ ok: true })
  expect(await page.ask('share:auth-status')).toMatchObject({ signedIn: true, email: ANN, name: 'Anna' })
  // After the switch Ann is current, hence `wasCurrent: false`.
  expect(await page.ask('share:auth-forget', BOB)).toEqual({ ok: true, email: BOB, wasCurrent: false })
  // Asks the cloud itself, since forgetting a login has to end the session there and not only
  // remove it from this machine.
  const ended = await fetch(`${cloud.origin}/api/auth/get-session`, { headers: { authorization: `Bearer ${token}` } })
  expect(ended.status).toBe(401)
  expect(await page.ask('share:auth-forget', BOB)).toEqual({ ok: false, error: 'no stored login by that address' })
})

test('a sign-in that was ended elsewhere ends here, and a forgotten password is replaced', async () => {
  const { token } = JSON.parse(readFileSync(join(ann.userData, 'cli-token.json'), 'utf8'))
  // Goes to the module directly, past the page's handlers, so they have to find out by themselves
  // that the session is over.
  await module.endSession(token)
  expect(await page.ask('share:auth-logins')).toEqual({ ok: true, logins: [] })
  expect(await page.ask('share:auth-status')).toEqual({ available: true, signedIn: false })
  await page.ask('share:auth-reset-request', ANN)
  const code = /\d{6}/.exec(cloud.letter(ANN))![0]
  // A password that is too short is turned down without using up the code, which then works for
  // the longer one.
  expect(await page.ask('share:auth-reset', ANN, code, 'short')).toMatchObject({ ok: false, code: 'short_password' })
  expect(await page.ask('share:auth-reset', ANN, code, ' a new one ')).toEqual({ ok: true })
  expect(await page.ask('share:auth-login-password', ANN, PASSWORD)).toMatchObject({ code: 'wrong_password' })
})

test('a sign-in in the browser ends when a newer one begins or the person gives up', async () => {
  // From here on no browser opens, so neither sign-in can finish. Each can end only by being
  // replaced or cancelled.
  opened = () => {}
  const older = page.ask('share:auth-browser', {})
  const newer = page.ask('share:auth-browser', {})
  expect(await older).toMatchObject({ ok: false, code: 'cancelled' })
  expect(await page.ask('share:auth-browser-cancel')).toEqual({ ok: true })
  expect(await newer).toMatchObject({ ok: false, code: 'cancelled' })
  // Nothing waits after the cancel, so no address is left to open again.
  expect(await page.ask('share:auth-browser-again')).toEqual({ ok: false })
})

test('without the module, and with an older one, the page hears what to do', async () => {
  // This is what `signInModule` gives back when it can load none of the places.
  installed = {}
  expect(await page.ask('share:auth-status')).toEqual({ available: false, signedIn: false })
  const error = expect.stringContaining('Restart the app')
  // The page gets the same advice from each call, and the list of logins is still there, only
  // empty.
  expect(await page.ask('share:auth-logins')).toEqual({ ok: false, error, logins: [] })
  expect(await page.ask('share:auth-switch', ANN)).toEqual({ ok: false, error })
  // Plays an older module: it can find a login but has none of the functions that end or clear
  // one. Forgetting then fails with the same advice as without a module.
  installed = { findLogin: module.findLogin }
  expect(await page.ask('share:auth-forget', ANN)).toEqual({ ok: false, error })
})
