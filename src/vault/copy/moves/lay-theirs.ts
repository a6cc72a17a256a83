import { makerWord } from '../../../base/author-line.ts'
import { fileSha256 } from '../../../base/file-sha256.ts'
import { insideCopy } from '../../../base/stored-path.ts'
import { besidePath } from '../clashes/beside/free-names.ts'
import { type SettleFirstRecord, writeSettleFirst } from '../clashes/beside/settle-first-record.ts'
import { fileAt } from '../files/file-at.ts'
import { moveInto } from '../files/put-in-place.ts'
import { dropTmp, tmpIn } from '../files/scratch.ts'
import { type Line, vaultSaves } from './shared-line.ts'

/** Lays the vault's versions beside the person's files. Nothing is laid when one of them can't be read. */
export async function layTheirs(
  root: string,
  line: Line,
  clashes: string[],
  settled: string[],
  earlier: SettleFirstRecord | null,
): Promise<WouldClash> {
  const by = theirWord((await vaultSaves(line.repository, line.branch, 1))[0])
  const theirs: Theirs[] = []
  try {
    const unread: string[] = []
    for (const path of clashes) {
      const scratch = tmpIn(root, 'theirs')
      const read = await fileAt(root, path, line.newest, scratch, { online: true })
      theirs.push({ path, scratch, deleted: read === 'absent' })
      if (read === 'failed') unread.push(path)
    }
    if (unread.length > 0) throw new Error(`could not bring their version of ${unread.slice(0, 3).join(', ')} down`)

    const besideHash: Record<string, string> = { ...earlier?.besideHash }
    const laid = placesFor(root, theirs, by, besideHash)
    const beside = [...new Set([...(earlier?.beside ?? []), ...Object.keys(besideHash)])]
    const record = { against: line.newest, beside, besideHash, at: Date.now() }
    // First on record: a save would send what lies there unknown. Nobody has settled what they have not seen yet.
    writeSettleFirst(root, { ...record, paths: settled })
    for (const { scratch, deleted, place } of laid) if (!deleted) moveInto(scratch, place)
    writeSettleFirst(root, { ...record, paths: [...new Set([...settled, ...clashes])] })
    const listed = laid.map(({ path, deleted, copy }) => (deleted ? `${path} (they deleted it)` : copy))
    return {
      ok: false,
      code: 'would_clash',
      clashes,
      beside: listed,
      against: line.newest,
      ...(line.number === undefined ? {} : { againstNumber: line.number }),
      error: clashWords(clashes, listed),
    }
  } finally {
    dropTmp(...theirs.map(({ scratch }) => scratch))
  }
}

type Theirs = { path: string; scratch: string; deleted: boolean }

type Laid = Theirs & { copy: string; place: string }

/** Where each version goes; `digests` takes up the copies to be made. */
function placesFor(root: string, theirs: Theirs[], by: string, digests: Record<string, string>): Laid[] {
  const taken = new Set<string>()
  const laid = theirs.map(version => {
    const copy = besidePath(root, version.path, by, digests, taken)
    taken.add(copy.toLowerCase())
    return { ...version, copy, place: insideCopy(root, copy, "their version's place") }
  })
  for (const { deleted, copy, scratch } of laid) if (!deleted) digests[copy] = fileSha256(scratch) ?? ''
  return laid
}

/** A short word for whoever made the vault's newest save. */
function theirWord(save: Record<string, unknown> | undefined): string {
  const author = [save?.author, save?.created_by, save?.creator, save?.by]
    .map(value => (typeof value === 'string' ? value.trim() : ''))
    .find(text => text !== '')
  return makerWord(author ?? '') || 'theirs'
}

function clashWords(clashes: string[], listed: string[]): string {
  const what =
    clashes.length === 1
      ? `${clashes[0]} was changed by someone else too.`
      : `${clashes.length} files were changed by someone else too.`
  const entries = listed.slice(0, 3).join(', ') + (listed.length > 3 ? ', ...' : '')
  return `${what} Their version is beside yours (${entries}): leave yours, copy theirs over it, or combine them, at the path, and do not save; then push with settle first again, which saves the settled files and pushes. Nothing was pushed.`
}

export type WouldClash = {
  ok: false
  code: 'would_clash'
  error: string
  clashes: string[]
  /** Where the other versions lie, and which files the others deleted. */
  beside: string[]
  against: string
  againstNumber?: number
}
