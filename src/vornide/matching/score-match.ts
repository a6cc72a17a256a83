import { fileName, norm, queryWords } from './matches-query.ts'

/** How well a path answers a query: the whole name first, then its beginning, short names and shallow folders. */
export function scoreMatch(path: string, query: string): number {
  const name = norm(fileName(path))
  const asked = norm(query).trim()
  const joined = asked.replace(/\s+/g, '')
  const words = queryWords(asked)
  const bare = name.replace(/(?<=.)\.[^.]*$/, '')

  let score = 0
  if (bare === asked.replace(/\s+/g, '.') || bare === joined) score += 100
  if (name.replace(/[._\-\s]/g, '').includes(joined)) score += 50
  if (words[0] !== undefined && name.replace(/[._-]/g, '').startsWith(words[0])) score += 20
  const covered = words.filter(word => name.includes(word)).reduce((sum, word) => sum + word.length, 0)
  score += Math.min(30, Math.round((30 * covered) / name.length) || 0)
  score += Math.max(0, 15 - Math.floor(name.length / 5))
  return score - Math.min(10, path.split(/[\\/]/).length)
}
