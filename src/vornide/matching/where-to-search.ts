import { norm, piecesOf } from './matches-query.ts'

/** Names that no search shows, nor anything below them: what is installed, built or kept aside by programs. */
export const SKIP_DIRS =
  'node_modules vendor bower_components dist build out release target .next .nuxt .output .svelte-kit .cache .turbo .parcel-cache __pycache__ .pytest_cache .mypy_cache tmp temp .git .vercel .netlify .serverless .idea .vs coverage .nyc_output .venv venv references'.split(
    ' ',
  )
const SKIP_DIR_PREFIXES = ['_index-']
const skipped = new Set(SKIP_DIRS)

export function isSkipped(path: string): boolean {
  return piecesOf(path).some(name => skipped.has(name) || SKIP_DIR_PREFIXES.some(start => name.startsWith(start)))
}

/** The folders that a search is narrowed to, as the caller gave them: a text, a list, or nothing. */
export function normalizeScopeParam(given: unknown): string[] | undefined {
  const scopes = (Array.isArray(given) ? given : [given])
    .filter(one => typeof one === 'string')
    .map(text => {
      const names = piecesOf(text).map(name => name.trim())
      return names.filter(Boolean).join('/')
    })
    .filter(Boolean)
  return scopes.length > 0 ? scopes : undefined
}

/** Whether a path lies in one of the scopes: every folder that the scope names stands somewhere in the path. */
export function isInScope(path: string, scopes: string[]): boolean {
  const names = new Set(piecesOf(norm(path)))
  return scopes.some(scope => piecesOf(norm(scope)).every(name => names.has(name)))
}
