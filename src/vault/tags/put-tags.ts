import { randomUUID } from 'node:crypto'
import { LIFETIMES, lifetimeMs, notALifetime, parseDuration } from '../../base/durations.ts'
import { isHash } from '../../base/ids.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { threadAuthor } from '../../install/agent-names.ts'
import { tagSession } from '../../install/detected-agent.ts'
import { getHistoryWindowQuiet } from '../history/history.ts'
import { branchIdOf } from '../history/position.ts'
import { saveAt } from '../history/save-named.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { filledTest, filledWords } from '../projects/project-links.ts'
import { takeRefusedWords } from './refused-tags.ts'
import { keepChangedTags } from './tag-changes.ts'
import { tagIO } from './tag-link.ts'
import { batchedTagCall } from './tag-outbox.ts'
import { normalTagPath } from './tag-paths.ts'
import type { TagAnswer, TagCall, TagIO, TagItem } from './tag-records.ts'

/** How many paths one call names. */
const PATHS_PER_CALL = 1000
const QUEUED =
  "the vault could not be reached: the change is on this machine's disk and lands, in order, when it can (the service sends it, or your next tag call)"
const NOT_ON_BRANCH =
  "this branch is not on the vault (or not one you can see), so files were tagged where the project's default branch has the same file; push the branch to tag files only it has"

type TagOptions = {
  /** The person writes, whichever process this is. */
  person?: boolean
  /** Those of the AI agent that writes when absent; an empty list files the words under none. */
  parents?: string[]
  anyParent?: boolean
  clear?: boolean
  /** Words "key:value": each takes the key's other values off. */
  set?: string[]
  /** How long the words last: milliseconds, or as people type it. */
  expires?: number | string
}

type Totals = { changed: number; renewed: number; items: TagItem[]; missing: string[]; queued: boolean }

type TagsSet = {
  ok: true
  changed: number
  renewed?: number
  items: TagItem[]
  missing: string[]
  queued?: true
  parents?: string[]
  source?: 'declared' | 'detected'
  expiresIn?: number
  note?: string
}
type TagsNotSet = Refused & Partial<Pick<Totals, 'changed' | 'items' | 'missing'>>

/** Puts words on files and folders of a project, and takes words off them. */
export async function setProjectTags(
  folder: string,
  paths: string[],
  add: string[],
  remove: string[],
  options: TagOptions = {},
): Promise<TagsSet | TagsNotSet> {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  if (paths.length === 0) return { ok: true, changed: 0, items: [], missing: [] }
  const call = callOptions(options)
  if ('error' in call) return call
  const io = tagIO(project.root, project.id)
  const totals: Totals = { changed: 0, renewed: 0, items: [], missing: [], queued: false }
  let branch = await branchIdOf(project.root)
  let note: string | undefined
  for (let from = 0; from < paths.length; from += PATHS_PER_CALL) {
    let part = paths.slice(from, from + PATHS_PER_CALL)
    let answer = await setTags(io, part, add, remove, branch, call)
    if (!answer.ok && branch && /no such branch/i.test(answer.error)) {
      branch = null
      note = NOT_ON_BRANCH
      const there = await alsoOnDefaultBranch(io, part)
      if (!there.ok) return stopped(there.error, totals)
      totals.missing.push(...there.missing)
      part = there.paths
      if (part.length === 0) continue
      answer = await setTags(io, part, add, remove, null, call)
    }
    if (!answer.ok) return stopped(answer.error, totals)
    addTo(totals, answer)
  }
  const filled = totals.missing.length > 0 ? totals.missing.filter(await filledTest(project.root)) : []
  if (filled.length === 0) return withNotes(project.root, totals, call, note)
  if (filled.length === paths.length) return stopped(filledWords(filled), totals)
  const missing = totals.missing.filter(path => !filled.includes(path))
  return withNotes(project.root, { ...totals, missing }, call, [note, filledWords(filled)].filter(Boolean).join('; '))
}

/** Who writes, and what each call says beside its words. */
function callOptions(options: TagOptions): TagCallOptions | Refused {
  const { person, anyParent, clear, set = [], expires } = options
  const unpaired = set.find(word => !/^[^:]+:./s.test(word))
  if (unpaired !== undefined) {
    return refused(
      `"${unpaired}" is not key:value: --set puts on one value of a key (status:done) and takes the key's other values off`,
    )
  }
  const expiresIn = expires === undefined ? undefined : lifetimeMs(expires)
  if (expiresIn === null) return notALifetime(expires!, 'a tag')
  const session = person ? null : tagSession()
  const detected = anyParent || clear ? undefined : session?.parents
  const { parents = detected } = options
  return {
    ...(parents?.length && { parents, source: options.parents ? 'declared' : 'detected' }),
    ...(anyParent && { anyParent }),
    ...(clear && { clear }),
    ...(set.length > 0 && { set }),
    ...(expiresIn !== undefined && { expiresIn }),
    ...(session && { agent: agentNow() }),
  }
}

/** The AI agent that writes, as far as it is known. */
function agentNow(): object | true {
  const author = threadAuthor()
  return author.by === 'agent' ? author.agent : true
}

/** Those of the paths that the project's default branch holds as the same files; the others are missing there. */
async function alsoOnDefaultBranch(
  io: TagIO,
  paths: string[],
): Promise<{ ok: true; paths: string[]; missing: string[] } | Refused> {
  const asked = await setTags(io, paths, [], [], null)
  if (!asked.ok) return asked
  if (asked.queued) return refused('the vault could not be reached: nothing was tagged')
  const files = asked.items.filter(({ kind, path }) => kind === 'file' && path !== undefined)
  let ids: Map<string, string>
  try {
    ids = await io.fileIds(files.map(({ path }) => path!))
  } catch (error) {
    return refused((error as Error).message)
  }
  const same = [
    ...asked.items.filter(({ kind }) => kind === 'folder'),
    ...files.filter(({ id, path }) => ids.get(path!) === id),
  ]
  const there = new Set(same.map(({ path }) => normalTagPath(path ?? '')))
  const isThere = (path: string) => there.has(normalTagPath(path))
  return { ok: true, paths: paths.filter(isThere), missing: paths.filter(path => !isThere(path)) }
}

function addTo(totals: Totals, answer: TagAnswer & { ok: true }): void {
  totals.changed += answer.changed
  totals.renewed += answer.renewed ?? 0
  totals.items.push(...answer.items)
  totals.missing.push(...answer.missing)
  totals.queued ||= answer.queued === true
}

function stopped(error: string, { changed, items, missing }: Totals): TagsNotSet {
  return { ok: false, error, changed, items, missing }
}

function withNotes(root: string, totals: Totals, call: TagCallOptions, branchNote: string | undefined): TagsSet {
  const { changed, renewed, items, missing, queued } = totals
  const { parents, source, expiresIn } = call
  const notes = [branchNote ?? (queued ? QUEUED : undefined), takeRefusedWords(root)].filter(Boolean)
  return {
    ok: true,
    changed,
    ...(renewed > 0 && { renewed }),
    items,
    missing,
    ...(queued && { queued }),
    ...(parents && { parents }),
    ...(source && { source }),
    ...(expiresIn !== undefined && { expiresIn }),
    ...(notes.length > 0 && { note: notes.join('; ') }),
  }
}

/** The parents, and the agent, that a write from this environment would name by itself. */
export function tagDefaults(env: Record<string, string | undefined> = process.env): {
  parents: string[]
  source: 'detected' | null
  agent: string | null
} {
  return tagSession(env) ?? { parents: [], source: null, agent: null }
}

/** How far back a save is found by the beginning of its id. */
const NAMED_WINDOW = 2000

type SaveTagOptions = { parents?: string[]; expires?: number | string; person?: boolean }
type SavesTagged = { ok: true; changed: number; tagged: string[]; missing: string[]; queued?: true }

/** Puts words on saves, named by number or id, and takes words off them. */
export async function projectSaveTags(
  folder: string,
  saves: readonly (string | number)[],
  add: string[],
  remove: string[],
  { parents = [], expires, person }: SaveTagOptions = {},
): Promise<SavesTagged | Refused> {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  const { sigs, unknown } = await savesNamed(project.root, saves)
  if (unknown.length > 0) {
    return refused(`no save ${unknown.join(', ')} on this copy's branch (a number from \`quarn log\`, or a save's id)`)
  }
  const expiresIn = typeof expires === 'string' ? parseDuration(expires) : expires
  if (expiresIn === null) {
    return refused(`"${expires}" is not a time a tag can last: a duration ${LIFETIMES}`)
  }
  const answer = await setTags(tagIO(project.root, project.id), [], add, remove, null, {
    parents,
    saves: sigs,
    ...(expiresIn !== undefined && { expiresIn }),
    ...(!person && tagSession() && { agent: agentNow() }),
  })
  if (!answer.ok) return answer
  const missing = missingSaves(answer.missing)
  const tagged = sigs.filter(save => !missing.includes(save))
  return { ok: true, changed: answer.changed, tagged, missing, ...(answer.queued && { queued: true }) }
}

/** The saves among what the vault did not know. */
export function missingSaves(missing: string[]): string[] {
  return missing.map(text => text.replace(/^save:/, ''))
}

/** The ids of saves that people named: by number, by id or by the beginning of an id. */
export async function savesNamed(
  root: string,
  names: readonly (string | number)[],
): Promise<{ sigs: string[]; unknown: string[] }> {
  const sigs = new Set<string>()
  const unknown: string[] = []
  let newest: Promise<string[]> | undefined
  for (const name of names.map(String)) {
    const asked = name.trim().toLowerCase().replace(/^v/, '')
    let found: string | undefined
    if (/^\d+$/.test(asked)) found = (await saveAt(root, Number(asked)))?.signature
    else if (isHash(asked)) found = (await saveAt(root, asked))?.signature
    else if (/^[0-9a-f]{8,}$/.test(asked)) {
      newest ??= getHistoryWindowQuiet(root, 'current', NAMED_WINDOW).then(({ rows }) =>
        rows.map(({ signature }) => signature.toLowerCase()),
      )
      found = (await newest).find(id => id.startsWith(asked))
    }
    if (found) sigs.add(found.toLowerCase())
    else unknown.push(name)
  }
  return { sigs: [...sigs], unknown }
}

type TagCallOptions = Partial<Omit<TagCall, 'op' | 'paths' | 'add' | 'remove' | 'branch'>>

/** Writes tags: one call to the vault, whose answer is in the kept tags when this answers. */
export async function setTags(
  io: TagIO,
  paths: string[],
  add: string[],
  remove: string[],
  branch?: string | null,
  options: TagCallOptions = {},
): Promise<TagAnswer> {
  const call = tagCall(paths, add, remove, branch, options)
  const isChange = add.length + remove.length + (options.set?.length ?? 0) > 0 || options.clear === true
  // Without an answer of the engine the paths have to do.
  const ids = isChange && paths.length > 0 ? await io.fileIds(paths).catch(() => undefined) : undefined
  if (ids?.size) call.ids = Object.fromEntries(ids)
  const answer = await batchedTagCall(io, call)
  if (answer.ok) keepChangedTags(io.root, call, answer)
  return answer
}

function tagCall(
  paths: string[],
  add: string[],
  remove: string[],
  branch: string | null | undefined,
  options: TagCallOptions,
): TagCall {
  const { parents, anyParent, clear, set, source, expiresIn, agent, saves, colour } = options
  return {
    op: randomUUID(),
    paths,
    add,
    remove,
    ...(parents?.length && { parents, ...(source && { source }) }),
    ...(anyParent && { anyParent }),
    ...(clear && { clear }),
    ...(branch && { branch }),
    ...(set?.length && { set }),
    ...(expiresIn !== undefined && { expiresIn }),
    ...(agent && { agent }),
    ...(saves?.length && { saves }),
    ...(colour && { colour }),
  }
}
