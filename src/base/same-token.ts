import { timingSafeEqual } from 'node:crypto'

/** Compares two secrets without telling by its time where they differ. */
export function sameToken(a: string, b: string): boolean {
  const [left, right] = [Buffer.from(a), Buffer.from(b)]
  return left.length === right.length && timingSafeEqual(left, right)
}
