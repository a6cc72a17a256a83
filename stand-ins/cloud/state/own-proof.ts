import { sign } from 'node:crypto'
import { signedWord } from '../../../src/base/server-proof.ts'
import { type CloudState, setting } from './cloud-state.ts'
import { type KeyPair, newKeyPair, privateKeyOf } from './key-pairs.ts'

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
