import { relative, resolve, sep } from 'node:path'
import { pause } from '../../base/pause.ts'
import { kelmStream } from '../engine/kelm.ts'
import { kelmRows } from '../engine/output/kelm-rows.ts'
import { lastOutputLine } from '../engine/output/output-lines.ts'
import { withPathList } from '../engine/path-args.ts'

type FileInfo = { path?: string; context?: string; isFile?: boolean }

/**
 * The engine's ids of a project's files, in lower case, by path. A tag follows its file by this id. Throws when the
 * engine did not answer: that is not the same as knowing none of them.
 */
export async function fileIdsAt(root: string, paths: readonly string[]): Promise<Map<string, string>> {
  const targets: string[] = []
  for (const path of paths) {
    await pause()
    const target = targetAt(root, path)
    if (target !== null) targets.push(target)
  }
  if (targets.length === 0) return new Map()
  const ids = new Map<string, string>()
  let hasAnswered = false
  // Line by line: a project may have tens of thousands of tagged files.
  const onLine = (line: string) => {
    for (const { path, context, isFile } of kelmRows<FileInfo>(line, 'fileInfo')) {
      hasAnswered = true
      if (path && context && isFile) ids.set(inProject(root, path), context.toLowerCase())
    }
  }
  const run = await withPathList(targets, list =>
    kelmStream(root, ['--json', 'file', 'info', '--targets', list], {
      offline: true,
      viaResident: true,
      onLine,
    }),
  )
  if (!run.ok && !hasAnswered) throw new Error(lastOutputLine(run.out, 160) ?? 'the engine did not answer')
  return ids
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
