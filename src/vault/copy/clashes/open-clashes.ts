import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { nameOfAuthor } from '../../../base/author-line.ts'
import { sameBytes } from '../../../base/file-sha256.ts'
import { fewAtATime } from '../../../base/pause.ts'
import { type FileHistoryEntry, fileHistoryPageQuiet } from '../../history/files-at-saves/file-history.ts'
import { readPosition } from '../../history/position.ts'
import { branchGraph } from '../../history/read-branches.ts'
import { lastMakerOf, makerOf } from '../../history/save-maker.ts'
import { saveAt } from '../../history/save-named.ts'
import { savesApart } from '../../history/saves-apart.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import { fileAt, keptTo } from '../files/file-at.ts'
import { dropTmp, tmpIn } from '../files/scratch.ts'
import {
  type KeptVersion,
  type OtherVersion,
  type PathSince,
  type RecordRefusal,
  readSuperposed,
  recordRefusals,
} from './beside/superposition-record.ts'
import { type KeptCopy, liveSwaps } from './beside/swaps-record.ts'

/** Each clash is a chain of engine runs: hundreds of chains at once would choke the machine. */
export const READS_AT_ONCE = 6

/** One clash kept side by side, as this computer shows it. */
export type ShownClash = {
  path: string
  kept: KeptVersion
  versions: OtherVersion[]
  /** The set-aside place swapped in here, or "kept". */
  here: string
  /** Copies of other versions next to the file. */
  beside: string[]
  since?: PathSince
}

export type OpenClash = Omit<ShownClash, 'kept' | 'versions'> &
  LabelledSides & {
    /** How many saves changed the file after the clash. */
    savedSince: number
    settledTwice?: SettledTwice
  }

type Superpositions = {
  ok: true
  open: ShownClash[]
  /** Entries that are left out as unsafe. */
  refused?: RecordRefusal[]
  keptBeside?: KeptCopy[]
}

export function superpositionsOf(root: string): Superpositions {
  const record = readSuperposed(root)
  const swaps = liveSwaps(root, record)
  const open = Object.entries(record.paths).map(([path, { kept, versions, since }]) => ({
    path,
    kept,
    versions,
    here: swaps.paths[path]?.at ?? 'kept',
    beside: swaps.paths[path]?.beside ?? [],
    ...(since ? { since } : {}),
  }))
  const refused = recordRefusals(record)
  return {
    ok: true,
    open,
    ...(refused.length > 0 ? { refused } : {}),
    ...(swaps.kept?.length ? { keptBeside: swaps.kept } : {}),
  }
}

/** From how many waiting versions on a person is told of them. */
export const SUPERPOSED_NOTICE = 1000

/** Tells of clashes when very many of them wait. */
export function clashesWaiting(root: string): string | undefined {
  const entries = Object.values(readSuperposed(root).paths)
  const versions = entries.reduce((sum, entry) => sum + entry.versions.length, 0)
  if (versions < SUPERPOSED_NOTICE) return undefined
  const files = `${entries.length} file${entries.length === 1 ? '' : 's'}`
  return `${versions} clashes wait to be settled on ${files} (\`quarn swap <project>\` lists them, \`quarn resolve\` settles them).`
}

/** The open clashes with readable names, and with what happened to each file since. */
export async function superpositionsLabelled(root: string): Promise<{ ok: true; open: OpenClash[] }> {
  const { open } = superpositionsOf(root)
  return { ok: true, open: await fewAtATime(open, READS_AT_ONCE, clash => labelled(root, clash)) }
}

async function labelled(root: string, clash: ShownClash): Promise<OpenClash> {
  const { path, kept, versions } = clash
  // The record comes with others' saves, and may name ones that there never were: each look at them would ask the vault.
  for (const { save } of [kept, ...versions])
    if (!(await saveAt(root, save).catch(() => null)))
      return { ...clash, ...namedAsTold(kept, versions), savedSince: 0 }
  const later = kept.deleted ? null : await laterSavesOf(root, path, kept.save, versions).catch(() => null)
  const sides = await clashLabels(root, path, kept, versions)
  const since = clash.since ?? (clash.here === 'kept' ? await sinceOf(root, path, kept) : null)
  const settledTwice = await settledTwiceOf(root, path, sides).catch(() => null)
  return {
    ...clash,
    ...sides,
    savedSince: later?.length ?? 0,
    ...(since ? { since } : {}),
    ...(settledTwice ? { settledTwice } : {}),
  }
}

function namedAsTold(kept: KeptVersion, versions: OtherVersion[]): LabelledSides {
  return { kept: { ...kept, label: kept.by }, versions: versions.map(version => ({ ...version, label: version.by })) }
}

/** What became of a file that is missing here; nothing for one that a side of the clash had deleted anyway. */
export async function sinceOf(root: string, path: string, kept: KeptVersion): Promise<PathSince | null> {
  if (kept.deleted || existsSync(join(root, path))) return null
  return goneSince(root, path, kept.save).catch(() => null)
}

/** One of several people's settlings of the same clash. */
type SettledSide = { by: string; choice: string; save: string }

type SettledTwice = { standing: SettledSide; others: SettledSide[] }

/** Whether two people settled the same clash, each their own way, so that their settlings clash now. */
async function settledTwiceOf(
  root: string,
  path: string,
  { kept, versions }: LabelledSides,
): Promise<SettledTwice | null> {
  const standing = await settledSide(root, path, kept)
  if (!standing) return null
  const others = await Promise.all(versions.map(version => settledSide(root, path, version)))
  const found = others.filter(side => side !== null)
  return found.length > 0 ? { standing, others: found } : null
}

/** Who settled it, which need not be who wrote the version that they kept. */
async function settledSide(root: string, path: string, { save }: { save: string }): Promise<SettledSide | null> {
  const row = await saveAt(root, save, { localOnly: true })
  const choice = row ? settlingWords(row.message.trim(), path) : null
  return choice ? { by: (await makerOf(root, save)).by, choice, save } : null
}

/** What a settling's save message says was kept. */
function settlingWords(message: string, path: string): string | null {
  const own = `settled ${path}: `
  if (message.startsWith(own)) return message.slice(own.length) || null
  return /^settled \d+ files: (.+)$/s.exec(message)?.[1] ?? null
}

const MOST_MEMOS = 5000

/** A side of a clash with a name that tells it from the others. */
type Labelled<Side> = Side & { label: string }

export type LabelledSides = { kept: Labelled<KeptVersion>; versions: Labelled<OtherVersion>[] }

/** The makers who last changed a file up to a save, by folder, path and save; the oldest first. */
const changedByMemo = new Map<string, string>()

/**
 * Names the sides of a clash after the people who last changed them. Sides of one name are called after their branches,
 * as where somebody merges their own, and get their save's number where that doesn't tell them apart.
 */
export async function clashLabels(
  root: string,
  path: string,
  kept: KeptVersion,
  versions: OtherVersion[],
): Promise<LabelledSides> {
  const sides = [kept, ...versions]
  const names = await Promise.all(
    sides.map(side => (side.deleted ? side.by : changedBy(root, path, side.save, side.by).catch(() => side.by))),
  )
  const rows = await Promise.all(
    sides.map(({ save }, at) =>
      sharedAt(names, at) ? saveAt(root, save, { localOnly: true }).catch(() => null) : undefined,
    ),
  )
  const graph = rows.some(row => row?.branchId) ? await branchGraph(root) : new Map()
  const branchNames = new Map(Array.from(graph, ([name, { id }]) => [id, name]))
  const branches = rows.map(row => branchNames.get(row?.branchId) ?? '')
  const numbered = sides.map(({ save }, at) => {
    if (!sharedAt(names, at)) return names[at]!
    const isOnOwn = branches[at] !== '' && !sharedAt(branches, at)
    return isOnOwn ? branches[at]! : `${names[at]} #${rows[at]?.version ?? save.slice(0, 8)}`
  })
  const labels = sides.map(({ save }, at) =>
    sharedAt(numbered, at) ? `${names[at]} #${save.slice(0, 6)}` : numbered[at]!,
  )
  return {
    kept: { ...kept, label: labels[0]! },
    versions: versions.map((version, at) => ({ ...version, label: labels[at + 1]! })),
  }
}

/** The maker of the save that last changed a file up to a save. */
async function changedBy(root: string, path: string, save: string, fallback: string): Promise<string> {
  const key = [resolve(root), path, save].join('|')
  const known = changedByMemo.get(key)
  if (known !== undefined) return known
  const by = (await lastMakerOf(root, path, save))?.by
  if (by === undefined) return fallback
  if (changedByMemo.size >= MOST_MEMOS) changedByMemo.delete(changedByMemo.keys().next().value!)
  changedByMemo.set(key, by)
  return by
}

function sharedAt(names: string[], at: number): boolean {
  return names.some((name, other) => other !== at && name === names[at])
}

const GONE_LOOK = 20
const LATER_LOOK = 200

/** A save that changed a file after its clash. */
export type LaterSave = { number: number; signature: string; message: string; by: string }

/** Whether a clashing file was deleted or moved by a later save. */
export async function goneSince(root: string, path: string, keptSave: string): Promise<PathSince | null> {
  const [newest, before] = await newestEntries(root, path, GONE_LOOK)
  if (!newest?.signature || sameSave(newest.signature, keptSave)) return null
  if (newest.change !== 'D' && newest.change !== 'R') return null
  const movedTo = await placeAfter(root, path, before?.signature || keptSave, newest.signature)
  return {
    kind: movedTo ? 'moved' : 'deleted',
    by: newest.agent ?? (await makerOf(root, newest.signature)).by,
    save: newest.signature,
    ...(Number.isFinite(newest.version) ? { number: newest.version } : {}),
    movedTo,
  }
}

/**
 * The saves that changed a file after its clash, newest first, whichever line they came by. What led to the other
 * `sides` of the clash is no later change. Null when the file stands as it did then; empty when it changed but the clash
 * is too far back to list them.
 */
export async function laterSavesOf(
  root: string,
  path: string,
  clashSave: string,
  sides: { save: string }[] = [],
): Promise<LaterSave[] | null> {
  if (!(await changedSince(root, path, clashSave))) return null
  const entries = await newestEntries(root, path, LATER_LOOK, true)
  let later = entries
  for (const side of [clashSave, ...sides.map(({ save }) => save)]) {
    const since = await savesSince(root, side)
    if (since) later = later.filter(entry => since.has(entry.signature))
    else if (side === clashSave) return []
  }
  return later.map(({ version, signature, message, author }) => {
    return { number: version, signature, message, by: nameOfAuthor(author) }
  })
}

/** What leads to the copy's save and not to this one. */
async function savesSince(root: string, save: string): Promise<Set<string> | null> {
  const position = await readPosition(root)
  const apart = position && (await savesApart(root, position.revision, save.toLowerCase(), { localOnly: true }))
  return apart && new Set(apart.one.map(({ signature }) => signature))
}

async function changedSince(root: string, path: string, clashSave: string): Promise<boolean> {
  const [then, now] = [tmpIn(root, 'then'), tmpIn(root, 'now')]
  try {
    let wasThen = await fileAt(root, path, clashSave, then)
    if (wasThen === 'absent') wasThen = await fileAt(root, path, clashSave, then, { online: true })
    const isNow = await keptTo(root, path, now)
    if (wasThen === 'failed' || isNow === 'failed') return false
    return wasThen !== isNow || (wasThen === 'written' && !sameBytes(then, now))
  } finally {
    dropTmp(then, now)
  }
}

async function newestEntries(root: string, path: string, limit: number, merged = false): Promise<FileHistoryEntry[]> {
  const asked = { limit, gone: true, local: true, merged }
  return (await fileHistoryPageQuiet(root, path, asked).catch(() => undefined))?.entries ?? []
}

/** Where a file went between two saves, or nothing when it was deleted. */
async function placeAfter(root: string, path: string, from: string, to: string): Promise<string | undefined> {
  const diff = await versionDiffQuiet(root, from, to)
  return diff.ok ? diff.files.find(row => row.fromPath === path && row.path !== path)?.path : undefined
}

function sameSave(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}
