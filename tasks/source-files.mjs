import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'

/** Every source file below these folders of the house, with slashes. */
export function sourceFiles(house, folders) {
  return folders
    .filter(folder => existsSync(join(house, folder)))
    .flatMap(folder => readdirSync(join(house, folder), { recursive: true }).map(name => `${folder}/${name}`))
    .map(file => file.replaceAll('\\', '/'))
    .filter(file => /\.(ts|tsx|mts|mjs)$/.test(file))
}

const FROM = /(?:\b(import|export)\s+(type\s+)?([^'"`;()]*?)\sfrom|\bimport\s*\(?)\s*['"`](\.{1,2}\/[^'"`]+)['"`]/g

/** What a file imports of others in the house, each with the names that it takes, `*` for all of them. */
export function importsOf(house, file) {
  const text = readFileSync(join(house, file), 'utf8')
  // Programs that are compiled from text name files as they lie in the house.
  const targetOf = path => [join(house, dirname(file)), house].map(from => resolve(from, path)).find(existsSync)
  return [...text.matchAll(FROM)].map(([, , , clause, path]) => ({
    target: relative(house, targetOf(path) ?? resolve(house, dirname(file), path)).replaceAll('\\', '/'),
    isThere: targetOf(path) !== undefined,
    names: namesIn(clause),
  }))
}

/** Of `a, { b as c, type d }` these are `default`, `b` and `d`. */
function namesIn(clause) {
  const inBraces = clause?.match(/\{([^}]*)\}/)?.[1]
  if (inBraces === undefined) return ['*']
  return inBraces
    .split(',')
    .map(
      name =>
        name
          .trim()
          .replace(/^type\s+/, '')
          .split(/\s+as\s+/)[0],
    )
    .filter(Boolean)
}
