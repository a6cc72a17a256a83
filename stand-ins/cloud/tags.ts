/*
 * Serves the tags of a project's files, folders and saves, and the colours of tag words, from a
 * table to which this code only adds rows. Reading answers a whole copy, or the rows after a given
 * version. Writing comes by HTTP or over a socket; both ways meet in writeTags, which runs a batch
 * in one transaction and then rings the project's sockets. A call that changes something adds one
 * version, and the newest row of a key is what holds. A move of files on main adds a version too,
 * since tags hang on a file's id and only carry its path along.
 */
import { SLASHES_AROUND } from '../../src/base/texts.ts'
import { normalTag } from '../../src/vault/rules/tag-word.ts'
import { agentWords, noteAgent, presenceKey } from './agents.ts'
import { branchNamed } from './branches.ts'
import { changeTags, type TagChange, type TagGroup } from './change-tags.ts'
import { type Cloud, now } from './cloud-context.ts'
import { answerOf, type CloudState, keepAnswer } from './cloud-state.ts'
import { type Answer, type Ask, BATCH_MOST, batchOf, type Call, count, ok, refuse, text, texts } from './http/answer.ts'
import type { Route } from './http/routes.ts'
import { byRepository, type Entered, enterProject, projectRefusal } from './scoped-tokens.ts'
import { ruledAnswer, ruleFor } from './test-rules.ts'
import type { BranchMove, VaultRepository } from './vault-types.ts'

export const tags: Route[] = [
  byRepository('GET', '/tags', readTags),
  byRepository('POST', '/tags', writeTags, BATCH_MOST),
]

const SAVES_LOOKED_THROUGH = 1000

/** All tags, or the changes since the version that the asker has. */
function readTags(cloud: Cloud, ask: Ask, { project }: Entered): Answer {
  // Zero is the floor, so a lagging reading of a project without tags does not answer version -1.
  // The lag is used up even when the answer turns out to be a 304.
  const version = Math.max(0, tagVersion(cloud.state, project.id) - lag(cloud))
  const etag = `"tags-${version}"`
  if (ask.headers['if-none-match'] === etag) return { status: 304, headers: { etag } }
  const since = count(ask.query.get('since'), -1, 0, Number.MAX_SAFE_INTEGER)
  // An asker at the current version gets an empty list. One that claims a later version, say 9
  // when this reading stands at 8, gets the whole copy, for no changes lead from there.
  if (since >= 0 && since <= version && !cloud.switches.tagsWhole) {
    const changes = tagsSince(cloud.state, project.id, since)
    return { ...ok({ since, version, changes }), headers: { etag } }
  }
  return { ...ok({ version, ...wholeCopy(tagsAt(cloud.state, project.id, version)) }), headers: { etag } }
}

/** A reading may lag behind the write before it. */
function lag(cloud: Cloud): number {
  // Counts the switch down: set to 2, it makes the next two readings answer one version less, and
  // the third is up to date.
  if (cloud.switches.tagsLag === 0) return 0
  cloud.switches.tagsLag--
  return 1
}

function wholeCopy(values: TagValue[]): Record<string, unknown> {
  const of = (kind: string) => values.filter(value => value.k === kind)
  const colours: Record<string, Record<string, string>> = { tag: {}, parent: {} }
  for (const { key, tags } of of('colour')) {
    // Only the first colon parts kind from word, as a word may hold colons itself:
    // "tag:status:open" gives the kind "tag" and the word "status:open".
    const [kind = '', ...word] = key.split(':')
    colours[kind]![word.join(':')] = tags[0]!.slice('colour:'.length)
  }
  return {
    files: of('file').map(({ key, path, tags, parented }) => ({ id: key, path, tags, parented })),
    folders: of('folder').map(({ path, tags, parented }) => ({ path, tags, parented })),
    saves: of('save').map(({ key, tags, parented }) => ({ save: key, tags, parented })),
    colours,
  }
}

/** A batch that came over a project's socket, with a token of its own. Undefined when a test wants no answer. */
export function answerTagCalls(
  cloud: Cloud,
  asked: { token: string; project: string; calls: unknown },
): Answer | undefined {
  // Dressed as an HTTP request, so that test rules and writeTags treat a batch from a socket like
  // one that was posted.
  const ask: Ask = {
    method: 'SOCKET',
    path: `/v1/repositories/${asked.project}/tags`,
    params: { id: asked.project },
    query: new URLSearchParams(),
    headers: { authorization: `Bearer ${asked.token}` },
    body: { calls: asked.calls },
  }
  // A rule goes before the write: a dropped batch is not even entered, and a ruled answer stands
  // in for writeTags, so nothing of that batch is stored.
  const rule = cloud.control && ruleFor(cloud.control, { ...ask, service: 'vault', query: {} })
  if (rule?.drop) return undefined
  // Entering to read is enough here, because writeTags itself refuses whoever lacks the write
  // role.
  const entry = enterProject(cloud, { token: asked.token, repository: asked.project, purpose: 'read' })
  return (rule && ruledAnswer(rule)) ?? (entry.ok ? writeTags(cloud, ask, entry) : projectRefusal(entry.why))
}

/** Applies a batch of calls, each once however often it comes, and rings what they changed. */
function writeTags(cloud: Cloud, ask: Ask, entered: Entered): Answer {
  const { project, saves, access } = entered
  const batch = batchOf(ask)
  if (!batch.ok) return batch.answer
  if (access.role !== 'write') return refuse(403, 'no_write', 'you can read this project but not tag it')
  // Must be read before the transaction, as the start of what is rung. If the version is 7 and two
  // calls each change something, the sockets get one ring from 7 to 9.
  const before = tagVersion(cloud.state, project.id)
  // Takes the write lock at the start, and rings only after the commit. A call that throws undoes
  // the whole batch, while one that answers ok: false leaves the others standing.
  const answers = cloud.state
    .transaction(() => batch.calls.map(call => answerOnce(cloud, project.id, saves, call)))
    .immediate()
  ringTags(cloud, project.id, before)
  return ok({ answers })
}

function answerOnce(cloud: Cloud, project: string, saves: VaultRepository, call: Call): unknown {
  const op = text(call.op)
  if (op === '') return { ok: false, message: 'a call carries an id of its own, op' }
  // A repeated op gets its first answer again, even if the rest of the call now differs.
  const known = answerOf(cloud.state, project, op)
  if (known !== undefined) return known
  const answer = call.colour ? colourWord(cloud, project, call) : tagThings(cloud, project, saves, call)
  // Kept in the same transaction as the change, so neither can be stored without the other.
  // Refusals are kept as well: a corrected call needs a new op.
  keepAnswer(cloud.state, project, op, answer)
  if (typeof call.agent === 'object') noteAgent(cloud, project, agentWords(call.agent), 'tag')
  return answer
}

/** A file, folder or save that a call names. */
type Thing = { kind: 'file' | 'folder' | 'save'; key: string; path?: string }

function tagThings(cloud: Cloud, project: string, saves: VaultRepository, call: Call): unknown {
  const branch = branchNamed(saves, text(call.branch) || null)
  // Only a branch that was asked for by name is refused. Without any branch the paths all end up
  // in missing, but saves can still be tagged.
  if (!branch && call.branch !== undefined) return { ok: false, message: 'no such branch' }
  const ids = new Map(Object.entries((call.ids ?? {}) as object))
  // The ids that a call sends are keyed by path exactly as written in paths, before slashes are
  // trimmed.
  const paths = texts(call.paths).map(path => ({ path, thing: thingMeant(saves, branch?.latest, path, ids.get(path)) }))
  const named = texts(call.saves).map(save => ({ save, thing: saveThing(saves, save) }))
  const missing = [
    ...paths.flatMap(({ path, thing }) => (thing ? [] : [path])),
    ...named.flatMap(({ save, thing }) => (thing ? [] : [`save:${save}`])),
  ]
  const change = changeOf(call, now(cloud))
  if (!change) return { ok: false, message: 'a value is set as key:value' }
  const { client, session, name } = agentWords(call.agent)
  const by = typeof call.agent === 'object' ? { by: presenceKey(client, session ?? name) } : {}
  const rows: TagRow[] = []
  const items: unknown[] = []
  let changed = 0
  let renewed = 0
  for (const thing of [...paths, ...named].flatMap(({ thing }) => thing ?? [])) {
    const key = `${thing.kind}/${thing.key}`
    const { tags = [], parented = [] } = tagValue(cloud.state, project, key) ?? {}
    const result = changeTags({ tags, parented }, change, now(cloud))
    // A thing that is neither changed nor renewed gets no row, yet is still listed in items with
    // the tags it has.
    if (result.changed) changed++
    else if (result.renewed) renewed++
    const value: TagValue = { k: thing.kind, key: thing.key, ...pathOf(thing), ...result.tagged, ...by }
    // Once the last word is gone the row becomes null, unless an agent took it off: then an empty
    // value stays to carry by, and wordy hides it from readers.
    if (result.changed || result.renewed) rows.push([key, isBare(value) && !value.by ? null : value])
    const id = thing.kind === 'folder' ? {} : { id: thing.key }
    items.push({ kind: thing.kind, ...id, ...pathOf(thing), ...result.tagged })
  }
  // All rows of one call share one version. Without rows putTags must not run, as it would answer
  // a version that no row holds.
  const version = rows.length > 0 ? putTags(cloud.state, project, rows) : tagVersion(cloud.state, project)
  return { ok: true, changed, ...(renewed > 0 && { renewed }), items, missing, version }
}

/** By its id a file is found wherever it lies now, and none that took its place. One of an unknown id is the path's. */
function thingMeant(saves: VaultRepository, save: string | undefined, path: string, id: unknown): Thing | undefined {
  const there = thingAt(saves, save, path)
  // The path alone decides when there is no save to search, no id was sent, the id fits, or a
  // folder lies there.
  if (save === undefined || typeof id !== 'string' || there?.key === id || there?.kind === 'folder') return there
  const moved = saves.files(save).find(file => file.id === id)
  if (moved) return { kind: 'file', key: id, path: moved.path }
  // The id is nowhere in the latest save. If the file was there earlier, whatever now lies at its
  // path is another file and must not get its tags, so the path counts as missing.
  return there && wasThere(saves, save, id) ? undefined : there
}

function wasThere(saves: VaultRepository, save: string, id: string): boolean {
  // Compares each save with the next older one; the oldest has no partner and is skipped. A file
  // that went before this stretch of history counts as unknown, and its path decides.
  const line = saves.history({ save }, SAVES_LOOKED_THROUGH)
  return line.some(
    (one, at) => line[at + 1] && saves.changes(line[at + 1]!.id, one.id).some(change => change.id === id),
  )
}

function thingAt(saves: VaultRepository, save: string | undefined, given: string): Thing | undefined {
  const path = given.replace(SLASHES_AROUND, '')
  const file = save === undefined ? undefined : saves.file(save, path)
  if (file) return { kind: 'file', key: file.id, path }
  const isFolder = save !== undefined && path !== '' && saves.folder(save, path) !== undefined
  // Folders have no id, so their path in small letters is the key: "Docs/Plans" and "docs/plans"
  // share their tags, while path keeps the spelling given. The root, an empty path, cannot be
  // tagged.
  return isFolder ? { kind: 'folder', key: path.toLowerCase(), path } : undefined
}

function saveThing(saves: VaultRepository, id: string): Thing | undefined {
  const save = saves.save(id.toLowerCase())
  return save && { kind: 'save', key: save.id }
}

function pathOf({ path }: Thing): { path?: string } {
  return path === undefined ? {} : { path }
}

function changeOf(call: Call, at: number): TagChange | undefined {
  const set = words(call.set)
  // Both sides of the first colon need something: "status:open" passes, "status:" and ":open" do
  // not. One bad pair refuses the whole call before anything is written.
  if (set.some(pair => !/^[^:]+:./.test(pair))) return undefined
  const { source, expiresIn } = call
  return {
    add: words(call.add),
    remove: words(call.remove),
    set,
    parents: words(call.parents),
    anyParent: call.anyParent === true,
    clear: call.clear === true,
    ...(typeof source === 'string' && { source }),
    ...(typeof expiresIn === 'number' && expiresIn > 0 && { expires: at + expiresIn }),
  }
}

function words(value: unknown): string[] {
  // Doubles are dropped after normalTag, so two spellings that come out alike count once.
  return [...new Set(texts(value).map(normalTag))].filter(word => word !== '')
}

/** Gives a tag word, or a parent word, its colour. */
function colourWord(cloud: Cloud, project: string, call: Call): unknown {
  const named = call.colour as Record<string, unknown>
  const kind = typeof named.tag === 'string' ? 'tag' : 'parent'
  const word = normalTag(text(named[kind]))
  const colour = texts(call.set)
    .map(normalTag)
    .find(pair => /^colour:#[0-9a-f]{6}$/.test(pair))
  if (word === '') return { ok: false, message: 'a colour is for a tag or a parent' }
  if (!colour && texts(call.set).length > 0) return { ok: false, message: 'a colour is written #rrggbb' }
  const key = `${kind}:${word}`
  const before = tagValue(cloud.state, project, `colour/${key}`)?.tags[0]
  // A new colour wins over a removal in the same call. With neither, the colour stays as it was,
  // and the call only reads it, with changed 0.
  const after = colour ?? (texts(call.remove).length > 0 || call.clear === true ? undefined : before)
  const tags = after === undefined ? [] : [after]
  const row: TagRow = [`colour/${key}`, after === undefined ? null : { k: 'colour', key, tags }]
  // Setting the colour that already holds adds no version, so no socket is rung for it.
  const version = after === before ? tagVersion(cloud.state, project) : putTags(cloud.state, project, [row])
  const items = [{ kind: 'colour', tags, parented: [] as TagGroup[] }]
  return { ok: true, changed: after === before ? 0 : 1, items, missing: [], version }
}

/** A tagged file, folder or save, or the colour of a word, as clients keep it. */
type TagValue = {
  k: string
  key: string
  path?: string
  tags: string[]
  parented?: TagGroup[]
  /** The AI agent that changed it last, to which that is no news. Only the agent knows itself by this key. */
  by?: string | undefined
}
/**
 * The key is the kind and the thing's own key, as in "folder/docs" or "colour/tag:urgent". Null
 * says that nothing holds for it any more.
 */
type TagRow = [key: string, value: TagValue | null]

/**
 * The tags of a project are the list of their changes: the last value of each key is what holds, and any client can be
 * brought up to date from the version that it has.
 */
function tagVersion(state: CloudState, project: string): number {
  return state.prepare('SELECT coalesce(max(version), 0) FROM tags WHERE project = ?').pluck().get(project) as number
}

function tagValue(state: CloudState, project: string, key: string): TagValue | null {
  const value = state
    .prepare('SELECT value FROM tags WHERE project = ? AND key = ? ORDER BY row DESC LIMIT 1')
    .pluck()
    .get(project, key) as string | null | undefined
  return value ? wordy(JSON.parse(value) as TagValue) : null
}

/** What holds; a value without words only tells who took them off. */
function wordy(value: TagValue | null): TagValue | null {
  return value && !isBare(value) ? value : null
}

/** Keeps changed values as one more version, and answers it. */
function putTags(state: CloudState, project: string, rows: TagRow[]): number {
  // Numbers run per project from 1; 0 means that it was never tagged.
  const version = tagVersion(state, project) + 1
  const put = state.prepare('INSERT INTO tags (project, version, key, value) VALUES (?, ?, ?, ?)')
  for (const [key, value] of rows) put.run(project, version, key, value && JSON.stringify(value))
  return version
}

/**
 * Gives every row in the order written, nulls and empty values included, so that a client applying
 * them in turn learns of removals too.
 */
function tagsSince(state: CloudState, project: string, version: number): TagRow[] {
  return rows(
    state.prepare('SELECT key, value FROM tags WHERE project = ? AND version > ? ORDER BY row').all(project, version),
  )
}

/** Every value as it stood at a version. */
function tagsAt(state: CloudState, project: string, version: number): TagValue[] {
  // Picks the newest row of each key up to the version, then leaves out those that hold no words.
  const last = state.prepare(
    `SELECT key, value FROM tags WHERE row IN
       (SELECT max(row) FROM tags WHERE project = ? AND version <= ? GROUP BY key)`,
  )
  return rows(last.all(project, version)).flatMap(([, value]) => wordy(value) ?? [])
}

function isBare({ tags, parented = [] }: TagValue): boolean {
  return tags.length + parented.length === 0
}

function rows(found: unknown[]): TagRow[] {
  return (found as { key: string; value: string | null }[]).map(({ key, value }) => {
    return [key, value === null ? null : (JSON.parse(value) as TagValue)]
  })
}

/** Tells a project's sockets what changed in its tags since a version. */
function ringTags(cloud: Cloud, project: string, before: number): void {
  const seq = tagVersion(cloud.state, project)
  if (seq === before) return
  cloud.bells.ring(project, { kind: 'tags', prev: before, seq, changes: tagsSince(cloud.state, project, before) })
}

/** Tags belong to a file, not to its path: where main has moved a tagged file, its tags tell the new path. */
export function moveTaggedFiles(cloud: Cloud, { repository, branchName, before, head }: BranchMove): void {
  const version = tagVersion(cloud.state, repository)
  // Without tags there is nothing to move, which spares the comparison; without a before there is
  // nothing to compare with.
  if (version === 0 || branchName !== 'main' || before === undefined) return
  const changes = cloud.vault.repository(repository)?.changes(before, head) ?? []
  const rows = changes.flatMap(({ action, id, path }): TagRow[] => {
    const value = action === 'move' ? tagValue(cloud.state, repository, `file/${id}`) : null
    // Clearing by makes the move news to the agent that tagged the file last, too; JSON leaves the
    // undefined field out.
    return value && value.path !== path ? [[`file/${id}`, { ...value, path, by: undefined }]] : []
  })
  if (rows.length > 0) putTags(cloud.state, repository, rows)
  ringTags(cloud, repository, version)
}
