/*
 * Keeps one row for each account in `second_factors`: the locked secret, whether it was confirmed,
 * the last time step used and the spare codes as JSON. `newSecondFactor` writes the row, and the
 * first code that `secondFactorHolds` accepts confirms it. Spare codes count only after that.
 * `newSpareCodes` merely updates, so it needs the row to be there already.
 */
import { createHmac, randomBytes } from 'node:crypto'
import { sameToken } from '../../src/base/same-token.ts'
import type { CloudState } from './cloud-state.ts'
import { lockAway, unlock } from './keys.ts'

const STEP_MS = 30_000
const SPARE_CODES = 8
const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'

type Row = { secret: Buffer; confirmed: number; last_step: number; spare_codes: string }

/** Begins with a new secret, which counts once the person has shown a code of it. */
export function newSecondFactor(state: CloudState, account: string): string {
  // 256 is a multiple of 32, so the remainder favours no letter.
  const secret = Array.from(randomBytes(32), byte => LETTERS[byte % 32]).join('')
  // Replacing the row also discards the earlier confirmation, last step and spare codes.
  state
    .prepare('INSERT OR REPLACE INTO second_factors (account, secret) VALUES (?, ?)')
    .run(account, lockAway(state, secret))
  return secret
}

export function hasSecondFactor(state: CloudState, account: string): boolean {
  return read(state, account)?.confirmed === 1
}

/** Whether it is a code of now, or one of the spare codes. Each counts once. */
export function secondFactorHolds(state: CloudState, account: string, code: string, now: number): boolean {
  const row = read(state, account)
  if (!row) return false
  const given = code.replace(/[\s-]/g, '').toLowerCase()
  const spare: string[] = JSON.parse(row.spare_codes)
  if (row.confirmed && spare.includes(given)) {
    setSpareCodes(
      state,
      account,
      spare.filter(one => one !== given),
    )
    return true
  }
  const secret = unlock(state, row.secret)
  // Allows for clocks one step apart: at 95 000 ms the step is 3, and 3, 2 and 4 are tried. Steps
  // up to `last_step` are passed over, so no code works twice; after step 4 was used, the code of
  // step 3 fails too.
  const step = [0, -1, 1]
    .map(by => Math.floor(now / STEP_MS) + by)
    .find(step => step > row.last_step && sameToken(given, codeAt(secret, step * STEP_MS)))
  if (step === undefined) return false
  state.prepare('UPDATE second_factors SET confirmed = 1, last_step = ? WHERE account = ?').run(step, account)
  return true
}

export function newSpareCodes(state: CloudState, account: string): string[] {
  const codes = Array.from({ length: SPARE_CODES }, () => randomBytes(5).toString('hex'))
  setSpareCodes(state, account, codes)
  return codes
}

export function dropSecondFactor(state: CloudState, account: string): void {
  state.prepare('DELETE FROM second_factors WHERE account = ?').run(account)
}

/** What an authenticator shows at a time. */
function codeAt(secret: string, time: number): string {
  // Each letter stands for five bits, so 32 letters give 160 bits, a key of 20 bytes.
  const bits = [...secret].map(letter => LETTERS.indexOf(letter).toString(2).padStart(5, '0')).join('')
  const key = Buffer.from((bits.match(/.{8}/g) ?? []).map(byte => Number.parseInt(byte, 2)))
  const counter = Buffer.alloc(8)
  counter.writeBigUInt64BE(BigInt(Math.floor(time / STEP_MS)))
  const hash = createHmac('sha1', key).update(counter).digest()
  // The last four bits give an offset of at most 15, so the four bytes read stay within the 20 of
  // the hash.
  const number = hash.readUInt32BE(hash.at(-1)! & 15) & 0x7fffffff
  return String(number % 1_000_000).padStart(6, '0')
}

function read(state: CloudState, account: string): Row | undefined {
  return state.prepare('SELECT * FROM second_factors WHERE account = ?').get(account) as Row | undefined
}

function setSpareCodes(state: CloudState, account: string, codes: string[]): void {
  state.prepare('UPDATE second_factors SET spare_codes = ? WHERE account = ?').run(JSON.stringify(codes), account)
}
