import { relative, resolve, sep } from 'node:path'
import { kelm } from '../engine/kelm.ts'
import { kelmRows } from '../engine/kelm-rows.ts'
import { lastOutputLine } from '../engine/last-output-line.ts'
import { withPathList } from '../engine/path-list.ts'

type FileInfo = { path?: string; context?: string; isFile?: boolean }

/**
 * The engine's ids of a project's files, in lower case, by path. A tag follows its file by this id. Throws when the
 * engine did not answer: that is not the same as knowing none of them.
 */
export async function fileIdsAt(root: string, paths: readonly string[]): Promise<Map<string, string>> {
  const targets = paths.flatMap(path => targetAt(root, path) ?? [])
  if (targets.length === 0) return new Map()
  const run = await withPathList(targets, list =>
    kelm(root, ['--json', 'file', 'info', '--targets', list], { offline: true }),
  )
  const found = kelmRows<FileInfo>(run.out, 'fileInfo')
  if (!run.ok && found.length === 0) throw new Error(lastOutputLine(run.out, 160) ?? 'the engine did not answer')
  const files = found.filter(({ path, context, isFile }) => path && context && isFile)
  return new Map(files.map(({ path, context }) => [inProject(root, path!), context!.toLowerCase()]))
}

/** The vault names these paths: one may hold a line break, which would name another file, or lead out of the project. */
function targetAt(root: string, path: string): string | null {
  const target = resolve(root, path)
  const inside = relative(resolve(root), target)
  const strays = inside === '' || inside === '..' || inside.startsWith(`..${sep}`) || resolve(inside) === inside
  return strays || /[\r\n\0]/.test(path) ? null : target
}

/** The engine answers a path in the project or the whole of it. */
function inProject(root: string, path: string): string {
  const given = path.replaceAll('\\', '/')
  const folder = `${root.replaceAll('\\', '/').replace(/\/+$/, '')}/`
  return given.toLowerCase().startsWith(folder.toLowerCase()) ? given.slice(folder.length) : given
}
