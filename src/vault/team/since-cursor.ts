import { isHash, isId } from '../../base/ids.ts'
import { fieldsOf } from '../../base/json-of.ts'

/** The point that the news of a branch were read up to. */
export type SincePoint = {
  /** The last save seen on the branch, and its number. */
  revision: string
  number: number
  /** The version of the project's tags already seen. */
  tags: number
  /** The batch of the team's board already seen. */
  threads: number
}

export type SinceCursor = SincePoint & { branch: string }

export function encodeCursor({ branch, revision, number, tags, threads }: SinceCursor): string {
  const text = JSON.stringify({ v: 1, b: branch, r: revision, n: number, t: tags, h: threads })
  return Buffer.from(text, 'utf8').toString('base64url')
}

/** The point that a cursor's text names, or null for any other text. */
export function decodeCursor(text: string): SinceCursor | null {
  const typed = text.trim()
  if (!/^[\w-]+$/.test(typed)) return null
  const { v, b, r, n, t, h } = fieldsOf(Buffer.from(typed, 'base64url').toString('utf8'))
  const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0
  if (v !== 1 || typeof b !== 'string' || typeof r !== 'string') return null
  if (!isId(b) || !isHash(r)) return null
  if (!isCount(n) || !isCount(t) || !isCount(h)) return null
  return { branch: b, revision: r, number: n, tags: t, threads: h }
}
