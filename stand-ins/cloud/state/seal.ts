import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { type CloudState, setting } from './cloud-state.ts'

/** Marks a text as made by this cloud. The key is made once for each data folder; `purpose` keeps the uses apart. */
export function seal(state: CloudState, purpose: 'token' | 'file', text: string): Buffer {
  const key = setting(state, 'seal-key', () => randomBytes(32).toString('hex'))
  return createHmac('sha256', Buffer.from(key, 'hex')).update(`${purpose}\n${text}`).digest()
}

export function sealHolds(state: CloudState, purpose: 'token' | 'file', text: string, given: string): boolean {
  const right = seal(state, purpose, text)
  const bytes = Buffer.from(given, 'base64url')
  return bytes.length === right.length && timingSafeEqual(bytes, right)
}
