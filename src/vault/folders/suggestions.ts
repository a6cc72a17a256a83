import { existsSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { vaultHost } from '../../install/vault-host.ts'
import { isInside } from './folder-refusal.ts'

/** The most folders that are suggested. */
export const SUGGESTIONS_MOST = 6

/** A folder that looks like a project and is none yet. */
export type Suggestion = { path: string; name: string; lastActiveTs?: number }

/** A file with its time of change, in seconds or milliseconds as the file-search engine has it. */
type RecentFile = { path: string; modified?: number }

const MARKERS = [
  'package.json',
  'build.zig',
  'Cargo.toml',
  'go.mod',
  'pyproject.toml',
  'CMakeLists.txt',
  '.sln',
  '.uproject',
]
const HITS = 20
const KEPT_MS = 30_000
const SECONDS_BELOW = 1e10
const NOBODYS_WORK =
  /[\\/](?:AppData|node_modules|\.quarn|\.kelm|Temp|\$Recycle\.Bin|vendor|\.git|dist|build|zig-out|target)[\\/]/i

let findRecent: (name: string, limit: number) => Promise<RecentFile[]> = async () => []
let kept: { key: string; at: number; found: Promise<Suggestion[]> } | undefined

/** The file-search engine gives its search; without one nothing is suggested. */
export function joinRecentFiles(find: typeof findRecent): void {
  findRecent = find
}

/** Folders to offer as projects, the most recent first. */
export function getSuggestions(projects: readonly string[]): Promise<Suggestion[]> {
  const key = [...projects].sort().join('|')
  if (kept?.key !== key || Date.now() - kept.at >= KEPT_MS)
    kept = { key, at: Date.now(), found: computeSuggestions(projects) }
  return kept.found
}

async function computeSuggestions(projects: readonly string[]): Promise<Suggestion[]> {
  if (!vaultHost().canQueryEngine()) return []
  const hits = await Promise.all(MARKERS.map(marker => findRecent(marker, HITS).catch(() => [])))
  const newest = new Map<string, number>()
  for (const { path, modified } of hits.flat()) {
    const folder = dirname(path)
    if (NOBODYS_WORK.test(`${folder}/`)) continue
    newest.set(folder, Math.max(newest.get(folder) ?? 0, millisecondsOf(modified)))
  }
  const taken = [...projects]
  const suggestions: Suggestion[] = []
  for (const [path, time] of [...newest].sort((a, b) => b[1] - a[1])) {
    if (suggestions.length === SUGGESTIONS_MOST) break
    if (!existsSync(path) || taken.some(other => overlaps(path, other))) continue
    taken.push(path)
    suggestions.push({ path, name: basename(path), ...(time > 0 && { lastActiveTs: time }) })
  }
  return suggestions
}

function overlaps(path: string, other: string): boolean {
  return path === other || isInside(path, other) || isInside(other, path)
}

function millisecondsOf(time: number | undefined): number {
  if (!time) return 0
  return time < SECONDS_BELOW ? time * 1000 : time
}

export function resetForTests(): void {
  kept = undefined
  findRecent = async () => []
}
