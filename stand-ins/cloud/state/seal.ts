import { createCipheriv, createDecipheriv, createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { type CloudState, setting } from './cloud-state.ts'

/** Marks a text as made by this cloud. The key is made once for each data folder; `purpose` keeps the uses apart. */
export function seal(state: CloudState, purpose: 'token' | 'file' | 'secret', text: string): Buffer {
  const key = setting(state, 'seal-key', () => randomBytes(32).toString('hex'))
  return createHmac('sha256', Buffer.from(key, 'hex')).update(`${purpose}\n${text}`).digest()
}

export function sealHolds(state: CloudState, purpose: 'token' | 'file', text: string, given: string): boolean {
  const right = seal(state, purpose, text)
  const bytes = Buffer.from(given, 'base64url')
  return bytes.length === right.length && timingSafeEqual(bytes, right)
}

/** A value that others entrust to the cloud, so that no copy of its database shows it as it is. */
export function lockAway(state: CloudState, value: string): Buffer {
  const start = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', seal(state, 'secret', ''), start)
  const locked = [cipher.update(value, 'utf8'), cipher.final()]
  return Buffer.concat([start, cipher.getAuthTag(), ...locked])
}

export function unlock(state: CloudState, locked: Buffer): string {
  const cipher = createDecipheriv('aes-256-gcm', seal(state, 'secret', ''), locked.subarray(0, 12))
  cipher.setAuthTag(locked.subarray(12, 28))
  return cipher.update(locked.subarray(28), undefined, 'utf8') + cipher.final('utf8')
}
