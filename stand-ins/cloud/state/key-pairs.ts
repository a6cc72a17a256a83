/*
 * Makes Ed25519 key pairs as plain strings that fit into JSON, and turns the private half back
 * into a key object for signing.
 */
import { createPrivateKey, generateKeyPairSync, type KeyObject } from 'node:crypto'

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
  // Format and type must match the export in newKeyPair.
  return createPrivateKey({ key: Buffer.from(key.private, 'base64'), format: 'der', type: 'pkcs8' })
}
