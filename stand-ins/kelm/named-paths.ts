import { readFileSync, realpathSync } from 'node:fs'
import { isAbsolute, resolve } from 'node:path'
import type { Copy } from './copy.ts'
import { Failure } from './output/failure.ts'
import type { Run } from './run.ts'

/** The project paths that a call names, on its line and in its target list. The whole project is `''`. */
export function namedPaths(run: Run, copy: Copy, words = run.call.words, absolute = false): string[] {
  const paths = words.map(word => projectPath(copy, word, absolute))
  const list = run.call.values.get('--targets')
  if (list !== undefined) {
    const lines = readFileSync(resolve(run.folder, list), 'utf8').split('\n')
    for (const line of lines) if (line !== '') paths.push(projectPath(copy, line, true))
  }
  return [...new Set(paths)]
}

/** A path as the project's saves write it. One that leads out of the copy is refused. */
export function projectPath(copy: Copy, given: string, absolute: boolean): string {
  let path = given
  if (isAbsolute(given)) {
    if (!absolute) throw new Failure(`${given} is not a path of this project`)
    path = belowCopy(copy, given)
  }
  if (process.platform === 'win32') path = path.replaceAll('\\', '/')
  const names = path.split('/').filter(name => name !== '' && name !== '.')
  if (names.includes('..') || path.includes('\0')) throw new Failure(`${given} is not a path of this project`)
  return names.join('/')
}

function belowCopy(copy: Copy, path: string): string {
  for (const root of [copy.folder, realpathSync(copy.folder)]) {
    if (path === root) return ''
    if (path.startsWith(`${root}/`) || path.startsWith(`${root}\\`)) return path.slice(root.length + 1)
  }
  throw new Failure(`${path} is not in this project`)
}
