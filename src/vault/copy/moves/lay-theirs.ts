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
    const listed = layFiles(root, theirs, by, besideHash)
    const beside = [...new Set([...(earlier?.beside ?? []), ...Object.keys(besideHash)])]
    const paths = [...new Set([...settled, ...clashes])]
    writeSettleFirst(root, { against: line.newest, paths, beside, besideHash, at: Date.now() })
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

/** Answers how each version is listed for the person; `digests` takes up the copies made. */
function layFiles(root: string, theirs: Theirs[], by: string, digests: Record<string, string>): string[] {
  const taken = new Set<string>()
  const laid = theirs.map(({ path, scratch, deleted }) => {
    const copy = besidePath(root, path, by, digests, taken)
    taken.add(copy.toLowerCase())
    return { path, scratch, deleted, copy, place: insideCopy(root, copy, "their version's place") }
  })
  return laid.map(({ path, scratch, deleted, copy, place }) => {
    if (deleted) return `${path} (they deleted it)`
    digests[copy] = fileSha256(scratch) ?? ''
    moveInto(scratch, place)
    return copy
  })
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
