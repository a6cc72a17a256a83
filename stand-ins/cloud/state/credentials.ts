import { createHash, randomBytes } from 'node:crypto'
import type { CloudState } from './cloud-state.ts'
import { withOwnKey } from './own-proof.ts'

/** One more credential of an account: a sign-in, or with a label a key that the person made for a program. */
export function newCredential(state: CloudState, account: string, label?: Pick<Credential, 'kind' | 'label'>): string {
  const credential = withOwnKey(state, randomBytes(32).toString('hex'))
  const hash = credentialId(credential)
  state.prepare('INSERT INTO credentials (hash, account, made) VALUES (?, ?, ?)').run(hash, account, Date.now())
  if (label) {
    state
      .prepare('INSERT INTO credential_labels (hash, kind, label) VALUES (?, ?, ?)')
      .run(hash, label.kind, label.label)
  }
  return credential
}

type Credential = { id: string; kind: 'session' | 'key'; label: string; made: number }

/** What opens an account now. */
export function credentialsOf(state: CloudState, account: string): Credential[] {
  const rows = state.prepare(
    `SELECT hash AS id, coalesce(kind, 'session') AS kind, coalesce(label, '') AS label, made
     FROM credentials LEFT JOIN credential_labels USING (hash) WHERE account = ? ORDER BY made DESC`,
  )
  return rows.all(account) as Credential[]
}

export function endCredential(state: CloudState, account: string, id: string): boolean {
  return state.prepare('DELETE FROM credentials WHERE account = ? AND hash = ?').run(account, id).changes > 0
}

/** Names a credential without telling it. */
export function credentialId(credential: string): string {
  return createHash('sha256').update(credential).digest('hex')
}
