import { EDIT_CAP } from './match-lines.ts'

export function unifiedDiff(
  _a: string,
  _b: string,
  _names: { from: string; to: string },
  _context = 3,
  _cap = EDIT_CAP,
): { text: string; added: number; removed: number } | undefined {
  throw new Error('not built')
}
