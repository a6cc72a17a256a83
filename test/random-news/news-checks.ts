/*
 * Holds a series of news answers against three other sources: the vault for saves and tags, the
 * engine for files, and the copy's own record for clashes. The answers must be in the order they
 * were given, since their ends are chained and clashes are replayed from one to the next. A
 * mismatch fails through expect.
 */
import { expect } from 'vitest'
import { vaultGet } from '../../src/vault/cloud/vault-requests.ts'
import { readSuperposed } from '../../src/vault/copy/clashes/beside/superposition-record.ts'
import { repoIdAt } from '../../src/vault/engine/vault-paths.ts'
import { versionDiffQuiet } from '../../src/vault/history/version-diff.ts'
import type { TagChanges } from '../../src/vault/tags/tag-records.ts'
import type { ProjectNews } from '../../src/vault/team/since.ts'

/** Every answer begins where the one before ended, and together they tell each thing that happened once. */
export async function checkNews(root: string, answers: ProjectNews[], posts: string[]): Promise<void> {
  for (const [index, { since }] of answers.entries()) if (index > 0) expect(since).toEqual(answers[index - 1]!.now)
  await checkSaves(root, answers)
  await checkFiles(root, answers)
  await checkTags(root, answers)
  checkClashes(root, answers)
  const told = answers.flatMap(({ threads }) => threads.entries.map(({ entry }) => entry.id))
  // The ids must come in the same order as the caller noted them, not just be the same ones.
  expect(told).toEqual(posts)
}

async function asked(root: string, route: string): Promise<Record<string, never[]>> {
  return JSON.parse((await vaultGet(repoIdAt(root)!, route)).text)
}

async function checkSaves(root: string, answers: ProjectNews[]): Promise<void> {
  const { branch, since } = answers[0]!
  const items = (await asked(root, `history?branch=${branch}&limit=1000`)).items as unknown as { signature: string }[]
  const line = items.map(({ signature }) => signature)
  const told = answers.flatMap(({ saves }) => saves.map(({ signature }) => signature).reverse())
  // The save where the first answer starts is itself not news: the slice stops in front of it. It
  // has to be among the 1000 items asked for.
  expect(told).toEqual(line.slice(0, line.indexOf(since.revision)).reverse())
}

/** The engine compares the two saves by itself. */
async function checkFiles(root: string, answers: ProjectNews[]): Promise<void> {
  for (const { since, now, files } of answers) {
    if (since.revision === now.revision) {
      expect(files).toEqual([])
      continue
    }
    const diff = await versionDiffQuiet(root, since.revision, now.revision)
    if (!diff.ok) throw new Error(diff.error)
    // For a file moved from a.txt to notes/a.txt both paths are expected in the news.
    const differ = diff.files.flatMap(({ path, fromPath }) => (fromPath ? [path, fromPath] : [path]))
    const isOwn = (path: string) => !path.startsWith('.')
    expect([...new Set(files.map(({ path }) => path))].filter(isOwn).sort()).toEqual(
      [...new Set(differ)].filter(isOwn).sort(),
    )
  }
}

async function checkTags(root: string, answers: ProjectNews[]): Promise<void> {
  const after = async (version: number) => (await asked(root, `tags?since=${version}`)).changes as TagChanges
  for (const { since, now, tags } of answers) {
    const changes = await after(since.tags)
    // Both questions are open at the end, so the difference of their lengths is how many changes
    // belong to this answer: 7 and 4 leave the first 3.
    const between = changes.slice(0, changes.length - (await after(now.tags)).length)
    const last = new Map(between.map(([key, value]) => [key, value?.tags ?? []]))
    // Built the way the vault's keys are: the kind, then the id, or the path in small letters
    // where there is no id.
    const told = tags.map(({ kind, id, path, tags }) => [`${kind}/${id ?? path.toLowerCase()}`, tags] as const)
    // A repeated key would vanish in the map below, so the length is compared first.
    expect(told).toHaveLength(last.size)
    expect(new Map(told)).toEqual(last)
  }
}

function checkClashes(root: string, answers: ProjectNews[]): void {
  const open = new Set<string>()
  for (const { superpositions } of answers) {
    for (const path of superpositions.opened) {
      expect(open.has(path), `${path} is opened twice`).toBe(false)
      open.add(path)
    }
    // Deleting answers whether the path was there, so a clash settled twice or never told as
    // opened fails here.
    for (const path of superpositions.settled) expect(open.delete(path), `${path} was not open`).toBe(true)
  }
  // What the answers leave open must be what the copy's record still lists.
  expect([...open].sort()).toEqual(Object.keys(readSuperposed(root).paths).sort())
}
