import { lastLine } from '../../base/texts.ts'
import { type KelmOptions, kelm } from './kelm.ts'
import { editsInTheWay } from './output/why-stopped.ts'

type LinkAdded = { ok: true } | { ok: false; why?: 'no access' | 'files in the way'; said: string }

/** Fills a folder of a copy from a folder of another project, at its newest save or at the pinned one. */
export async function addLink(
  root: string,
  link: { path: string; project: string; source: string; pin?: string | undefined },
  options: KelmOptions,
): Promise<LinkAdded> {
  const pinned = link.pin ? ['--pin', link.pin] : []
  const { ok, out } = await kelm(root, ['link', 'add', link.path, link.project, link.source, ...pinned], options)
  if (ok) return { ok }
  const said = lastLine(out)
  if (/not authori[sz]ed|permission|not found/i.test(said)) return { ok, why: 'no access', said }
  return editsInTheWay(said) ? { ok, why: 'files in the way', said } : { ok, said }
}
