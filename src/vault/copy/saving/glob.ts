/** An expression that matches a whole project path; nothing when the pattern is none (as "[z-a]" is). */
export function globRegex(pattern: string): RegExp | undefined {
  const source = pattern.replace(/\*\*\/|\*\*|\*|\?|\[[^\]]*\]|[.+^${}()|\\[\]]/g, piece => {
    if (piece === '**/') return '(?:.*/)?'
    if (piece === '**') return '.*'
    if (piece === '*') return '[^/]*'
    if (piece === '?') return '[^/]'
    return piece.length > 1 ? piece : `\\${piece}`
  })
  try {
    return new RegExp(`^${source}$`, 's')
  } catch {
    return undefined
  }
}
