import { createHmac } from 'node:crypto'

const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'

/** What somebody's authenticator shows for a secret, so many half minutes from now. */
export function authenticatorCode(secret: string, halfMinutes = 0): string {
  let number = 0n
  for (const letter of secret) number = number * 32n + BigInt(LETTERS.indexOf(letter))
  const key = Buffer.from(number.toString(16).padStart((secret.length * 5) / 4, '0'), 'hex')
  const step = Buffer.alloc(8)
  step.writeUInt32BE(Math.floor(Date.now() / 30_000) + halfMinutes, 4)
  const hash = createHmac('sha1', key).update(step).digest()
  const shown = hash.readUInt32BE(hash.at(-1)! % 16) % 2 ** 31
  return String(shown % 1_000_000).padStart(6, '0')
}
