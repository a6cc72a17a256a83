import { resolve } from 'node:path'
import { plainDeep, plainLine } from '../../base/plain-text.ts'
import { type BundleBranch, openBundle, readEntries } from '../rules/bundle-file.ts'

const BAD_SHOWN = 20

type BundleVerified =
  | {
      ok: true
      project: string
      branches: BundleBranch[]
      saves: number
      entries: number
      bytes: number
      parts: number
      since: number | null
      history: string
    }
  | { ok: false; error: string; bad?: string[] }

/** Reads a bundle through and checks every entry against its manifest. */
export async function bundleVerify(path: string): Promise<BundleVerified> {
  try {
    const { manifest, bad, parts } = await readEntries(resolve(path))
    if (bad.length > 0) {
      const what = bad.length === 1 ? '1 entry does' : `${bad.length} entries do`
      const error = `${what} not match the manifest: the bundle is damaged`
      return { ok: false, error, bad: bad.slice(0, BAD_SHOWN) }
    }
    const { project, branches, saves, entries, bytes, since, history } = manifest
    return {
      ok: true,
      project: plainLine(project?.name),
      branches: plainDeep(branches),
      saves,
      entries: entries.length,
      bytes,
      parts: parts.length,
      since,
      history,
    }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

/** A bundle's project and branches, from its manifest alone. */
export async function bundleListHeads(
  path: string,
): Promise<{ ok: true; project: string; branches: BundleBranch[] } | { ok: false; error: string }> {
  try {
    const { manifest, reader } = await openBundle(resolve(path))
    await reader.close()
    return { ok: true, project: plainLine(manifest.project?.name), branches: plainDeep(manifest.branches) }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}
