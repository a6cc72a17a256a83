import {
  createCipheriv,
  createDecipheriv,
  createHmac,
  createPrivateKey,
  generateKeyPairSync,
  type KeyObject,
  randomBytes,
  sign,
  timingSafeEqual,
} from 'node:crypto'
import { signedWord } from '../../src/base/server-proof.ts'
import { type CloudState, setting } from './cloud-state.ts'

/** Ends a token with the key that this cloud proves to have before anybody sends it the token. */
export function withOwnKey(state: CloudState, token: string): string {
  return `${token}_${ownPublicKey(state)}`
}

export function ownPublicKey(state: CloudState): string {
  // The key itself stands last in its form.
  return Buffer.from(ownKey(state).public, 'base64').subarray(-32).toString('hex')
}

export function ownProof(state: CloudState, word: string): string {
  return sign(null, signedWord(word), privateKeyOf(ownKey(state))).toString('hex')
}

function ownKey(state: CloudState): KeyPair {
  return JSON.parse(setting(state, 'own-key', () => JSON.stringify(newKeyPair())))
}

/** An Ed25519 key as the base64 of its DER form. */
export type KeyPair = { public: string; private: string }

export function newKeyPair(): KeyPair {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  return {
    public: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
    private: privateKey.export({ format: 'der', type: 'pkcs8' }).toString('base64'),
  }
}

export function privateKeyOf(key: KeyPair): KeyObject {
  return createPrivateKey({ key: Buffer.from(key.private, 'base64'), format: 'der', type: 'pkcs8' })
}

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
