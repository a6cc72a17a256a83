import { fewAtATime } from '../../../base/pause.ts'
import { makerOf } from '../../history/save-maker.ts'
import { saveAt } from '../../history/save-named.ts'
import { savesApart } from '../../history/saves-apart.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import {
  type KeptVersion,
  type OtherVersion,
  type PathSince,
  type RecordRefusal,
  readSuperposed,
  recordRefusals,
} from './beside/superposition-record.ts'
import { type KeptCopy, liveSwaps } from './beside/swaps-record.ts'
import { clashLabels, type LabelledSides } from './clash-labels.ts'
import { type LaterSave, laterSavesOf, sinceOf } from './since-the-clash.ts'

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
  const sides = await clashLabels(root, path, await standingNow(root, path, kept, later ?? []), versions)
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

/** Where somebody settled the clash while a further version came, what they chose stands at the path in place of the first one. */
async function standingNow(root: string, path: string, kept: KeptVersion, later: LaterSave[]): Promise<KeptVersion> {
  const settling = later.find(({ message }) => settlingWords(message, path))
  return settling ? { ...(await makerOf(root, settling.signature)), save: settling.signature } : kept
}

function namedAsTold(kept: KeptVersion, versions: OtherVersion[]): LabelledSides {
  return { kept: { ...kept, label: kept.by }, versions: versions.map(version => ({ ...version, label: version.by })) }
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
  const standing = await settledSide(root, path, kept, versions[0])
  if (!standing) return null
  const others = await Promise.all(versions.map(version => settledSide(root, path, version, kept)))
  const found = others.filter(side => side !== null)
  return found.length > 0 ? { standing, others: found } : null
}

/** Who settled it, which need not be who wrote the version that they kept. */
async function settledSide(
  root: string,
  path: string,
  { save, label }: LabelledSides['kept'],
  other: KeptVersion | undefined,
): Promise<SettledSide | null> {
  const row = await saveAt(root, save, { localOnly: true })
  const choice = row ? settlingWords(row.message, path) : null
  if (choice) return { by: (await makerOf(root, save)).by, choice, save }
  // Only where both versions seem to be one person's, told apart by numbers, does it matter who chose them before saving more.
  const earlier = other && label.includes(' #') ? await settledBefore(root, path, save, other.save) : undefined
  return earlier ? { ...earlier, save } : null
}

/** The settling that led to a side of the clash, where further saves came after it that left the file alone. */
async function settledBefore(root: string, path: string, save: string, other: string) {
  const apart = await savesApart(root, save, other, { localOnly: true })
  const settling = apart?.one.find(({ message }) => message.startsWith(settledStart(path)))
  if (!settling) return undefined
  const since = await versionDiffQuiet(root, settling.signature, save)
  if (!since.ok || since.files.some(file => file.path === path)) return undefined
  const choice = settlingWords(settling.message, path)
  return choice ? { by: (await makerOf(root, settling.signature)).by, choice } : undefined
}

/** What a settling's save message says was kept. */
function settlingWords(message: string, path: string): string | null {
  const [words, own] = [message.trim(), settledStart(path)]
  if (words.startsWith(own)) return words.slice(own.length) || null
  return /^settled \d+ files: (.+)$/s.exec(words)?.[1] ?? null
}

const settledStart = (path: string) => `settled ${path}: `
