import { type ChangedFile, type Clash, velloran } from '../bridge.ts'
import { mayBeText } from '../file-kinds.ts'
import { onDisk } from '../paths.ts'

/** Whether a terminal left both versions in one text, between marked lines. */
export const holdsBoth = (text: string): boolean => /^<{7} /m.test(text)

/**
 * The files in two versions at whose place lies something else than the project's own text as it was saved: a version that was
 * set aside, or what somebody typed since into the one that lies there.
 */
export async function changedInPlace(
  root: string,
  open: readonly Clash[],
  files: readonly ChangedFile[],
): Promise<Set<string>> {
  const changed = new Set(files.flatMap(({ rel, change }) => (change === 'D' ? [] : rel)))
  const isOne = async ({ path, here }: Clash) =>
    changed.has(path) &&
    (here !== 'kept' || !mayBeText(path) || !holdsBoth(await velloran.readFile(onDisk(root, path)).catch(() => '')))
  const found = await Promise.all(open.map(async clash => ((await isOne(clash)) ? [clash.path] : [])))
  return new Set(found.flat())
}
