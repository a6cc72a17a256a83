import { fieldsOf } from '../../base/json-of.ts'

/** What a token says of itself; nobody has checked it here. */
export function tokenPayload(token: string): Record<string, unknown> {
  return fieldsOf(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString('utf8'))
}
