/*
 * Checks who may come in by an address, an invitation, a password or a code, and how often they
 * may guess. Some tests go through the HTTP routes of a running cloud, others call the account and
 * sign-in functions on its state, and several mix both to prepare a case directly and try it from
 * outside. Each test opens a cloud of its own, so the counts of wrong tries in one do not reach
 * another.
 */
import { expect, test } from 'vitest'
import { authenticatorCode } from '../../test/support/authenticator.ts'
import { startCloud } from '../../test/support/cloud.ts'
import { openCloud } from '../../test/support/open-cloud.ts'
import { accountByEmail, changeAccount, claimedBy, makeAccount, proveAddress } from './accounts.ts'
import type { Cloud } from './cloud-context.ts'
import { passwordHolds, setPassword } from './passwords.ts'
import { newSecondFactor, newSpareCodes, secondFactorHolds } from './second-factor.ts'
import { accountOfCredential, byCode, newCode, newCredential, resetPassword } from './sign-in.ts'
import { badgeOf } from './teams.ts'

test('whoever said before an invitation that the address is theirs is not let in by it', async () => {
  const cloud = await startCloud()
  const post = async (route: string, body: object) => {
    const request = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }
    // Redirects are not followed, so that a sign-in that succeeded would show as its own status.
    const answer = await fetch(cloud.origin + route, { ...request, redirect: 'manual' })
    return answer.status
  }
  const theirs = { email: 'ben@example.com', password: 'a stranger' }
  const back = { back: 'http://127.0.0.1:9/', state: 's', challenge: 'c', step: 'new', name: 'Ben' }
  // 200 is the page that asks for the code; a refusal by greet would give 401. The code is never
  // entered, so the address stays unproved.
  expect(await post('/sign-in', { ...back, ...theirs })).toBe(200)
  cloud.account('Ben')
  expect(await post('/api/sign-in/password', theirs)).toBe(401)
})

test('whoever shows that an invited address is theirs comes in, unless the invitation was taken back', async () => {
  const { state, origin } = await openCloud()
  const account = makeAccount(state, 'Ann', 'ann@example.com')
  const credential = newCredential(state, account.id)
  const ask = async (method: string, what: string, email?: string) => {
    const headers = { authorization: `Bearer ${credential}`, 'content-type': 'application/json' }
    // Without an address the body is undefined, which the GET below needs: fetch throws on a GET
    // with a body.
    const body = email && JSON.stringify({ email })
    return (await fetch(`${origin}/api/teams/${account.ownTeam}/${what}`, { method, headers, body })).json()
  }
  for (const email of ['ben@example.com', 'eve@example.com'])
    expect(await ask('POST', 'members', email)).toMatchObject({ ok: true, waits: true })
  await ask('DELETE', 'invited', 'eve@example.com')
  expect(await ask('GET', 'invited')).toMatchObject({ invited: ['ben@example.com'] })
  const badge = (id: string) => badgeOf(state, account.ownTeam, id)
  // The capital B is meant to differ from the invitation: the claim must still be matched to it.
  const [ben, eve] = ['Ben@example.com', 'eve@example.com'].map(email => claimedBy(state, 'Somebody', email).id)
  // A claim alone gives no place in the team; only proveAddress below does.
  expect(badge(ben!)).toBeUndefined()
  for (const id of [ben!, eve!]) proveAddress(state, id)
  expect([badge(ben!), badge(eve!)]).toEqual(['editor', undefined])
  expect(await ask('GET', 'invited')).toMatchObject({ invited: [] })
  // Taking the invitation back also counts after it was used: the badge that Ben had by then goes
  // as well.
  await ask('DELETE', 'invited', 'ben@example.com')
  expect(badge(ben!)).toBeUndefined()
})

test('an account that somebody only claimed opens to whoever is invited, and to nobody else', async () => {
  const { state } = await openCloud()
  const account = claimedBy(state, 'Ben', 'ben@example.com')
  // An unproved account is not found by its address, so nobody can sign in to it that way.
  expect(accountByEmail(state, 'ben@example.com')).toBeUndefined()
  const credential = newCredential(state, account.id)
  setPassword(state, account.id, 'a stranger')
  newSecondFactor(state, account.id)
  const invite = () => makeAccount(state, 'Ben', 'ben@example.com')
  // The invitation takes over the claimed account under the same id, so what the claimer left on
  // it has to go: the credential, the password and the second factor, checked one by one below.
  expect(invite()).toMatchObject({ id: account.id, verified: true })
  expect(accountOfCredential(state, credential)).toBeUndefined()
  expect(passwordHolds(state, account.id, 'a stranger')).toBe(false)
  expect(state.prepare('SELECT * FROM second_factors').all()).toEqual([])
  // Inviting a second time must not clear the account again, now that its address is proved: this
  // credential has to outlive it.
  const invited = newCredential(state, account.id)
  expect(invite().id).toBe(account.id)
  expect(accountOfCredential(state, invited)?.id).toBe(account.id)
})

test('nobody keeps an address from its owner by saying that it is theirs', async () => {
  const { state } = await openCloud()
  // The claim comes first, so that the change of address below meets an account that already names
  // it.
  claimedBy(state, 'Somebody', 'ann@example.org')
  const { id } = makeAccount(state, 'Ann', 'ann@example.com')
  changeAccount(state, id, { email: 'ann@example.org', verified: true })
  expect(accountByEmail(state, 'ann@example.org')?.id).toBe(id)
})

test('a password, and the second factor behind it, can be guessed ten times an hour', async () => {
  const { state, origin } = await openCloud()
  const post = async (way: string, shown: object) => {
    const request = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(shown) }
    const answer = await fetch(`${origin}/api/sign-in/${way}`, request)
    return [answer.status, ((await answer.json()) as { secondFactor?: string }).secondFactor] as const
  }
  const signIn = (password: string) => post('password', { email: 'ann@example.com', password })
  const { id } = makeAccount(state, 'Ann', 'ann@example.com')
  setPassword(state, id, 'the right one')
  secondFactorHolds(state, id, authenticatorCode(newSecondFactor(state, id)), Date.now())
  const [spare] = newSpareCodes(state, id)
  // Each round gets a new ticket, since one ticket opens only five times. The wrong codes are
  // counted by account, so new tickets bring no new tries.
  for (let wrong = 0; wrong < 10; wrong++) {
    const [, ticket] = await signIn('the right one')
    expect(await post('second-factor', { ticket, code: 'wrong' })).toEqual([401, undefined])
  }
  // The password still gives a ticket, because its wrong tries are counted under another name. The
  // spare code is right, yet guessed refuses it after ten wrong ones without looking at it.
  const [, ticket] = await signIn('the right one')
  expect(await post('second-factor', { ticket, code: spare })).toEqual([401, undefined])

  for (let wrong = 0; wrong < 10; wrong++) expect(await signIn('wrong')).toEqual([401, undefined])
  expect(await signIn('the right one')).toEqual([401, undefined])
})

test("another page in the person's browser uses up none of the tries", async () => {
  const { state, origin } = await openCloud()
  setPassword(state, makeAccount(state, 'Ann', 'ann@example.com').id, 'the right one')
  const post = async (password: string, from?: string) => {
    // A page of another site can send text/plain without the browser asking the server beforehand,
    // so such a request really arrives. Without from there is no origin header, as with a program.
    const headers = { 'content-type': 'text/plain', ...(from && { origin: from }) }
    const body = JSON.stringify({ email: 'ann@example.com', password })
    return (await fetch(`${origin}/api/sign-in/password`, { method: 'POST', headers, body })).status
  }
  for (const from of ['https://elsewhere.example', 'null', 'http://127.0.0.1:1'])
    for (let wrong = 0; wrong < 10; wrong++) expect(await post('wrong', from)).toBe(403)
  // Had even ten of the thirty refused tries been counted, the right password would give 401 here.
  expect([await post('the right one'), await post('the right one', origin)]).toEqual([200, 200])
})

test.each([
  ['sign in', byCode],
  ['new password', (cloud: Cloud, email: string, code: string) => resetPassword(cloud, email, code, 'a new one')],
] as const)('codes for a %s can be guessed ten times an hour, however many are sent', async (purpose, enter) => {
  const { state } = await openCloud()
  const { id, email } = makeAccount(state, 'Ann', 'ann@example.com')
  const code = (at: number) => newCode(state, purpose, id, Date.now() + at)
  // Makes a fresh code at the given time and enters it, unless another is typed. The cloud's clock
  // is moved by the same offset, so code and check agree on the time.
  const right = (at: number, typed = code(at)) =>
    enter({ state, switches: { clockOffsetMs: at } } as Cloud, email, typed).ok
  // Each new code starts with five tries of its own, so only the count for the hour grows here, to
  // nine.
  for (let wrong = 0; wrong < 9; wrong++) {
    code(0)
    expect(right(0, 'wrong')).toBe(false)
  }
  // Nine wrong ones still leave room for a right one, which does not set the count back; the next
  // wrong one is the tenth.
  expect(right(0)).toBe(true)
  expect(right(0, 'wrong')).toBe(false)
  // Now even a fresh, right code fails. One millisecond past the hour the wrong ones are old
  // enough to be deleted, as guessed removes those from before now minus 3,600,000.
  expect([right(0), right(3_600_001)]).toEqual([false, true])
})
