// Refuses an `export` whose name no other file imports: whoever reads one takes it for something that others rely on.
import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { importsOf, sourceFiles } from './source-files.mjs'

const HOUSE = resolve(fileURLToPath(import.meta.url), '../..')
const DECLARED = /^export (?:declare )?(?:async )?(?:function\*?|const|let|class|abstract class|type|interface) (\w+)/gm
/** Public surfaces, and what the build or a program loads by its file's name. */
const LOADED_OTHERWISE = [
  /(^|\/)index\.ts$/,
  /^tool\/cli-auth\.ts$/,
  /^src\/vornide\/find-files\.ts$/,
  /^src\/bridge\/connector\.ts$/,
  /^src\/desktop\/bridge-for-tests\.ts$/,
  /^src\/desktop\/chromium\/boxes\/page\//,
  /\/bridge-world\.ts$/,
  /\/plugin-source\.ts$/,
  /^test\/support\/plain-runner\.ts$/,
  /^bench\/support\/page-work\.ts$/,
  /\.m[jt]s$/,
]

/** Every export that nobody imports, as "file: name". */
export function needlessExports(house = HOUSE) {
  const files = sourceFiles(house, ['src', 'tool', 'stand-ins', 'test', 'bench', 'tasks'])
  const imported = new Map()
  for (const file of files)
    for (const { target, names } of importsOf(house, file)) {
      const known = imported.get(target) ?? new Set()
      for (const name of names) known.add(name)
      imported.set(target, known)
    }
  return files
    .filter(file => !LOADED_OTHERWISE.some(loaded => loaded.test(file)))
    .flatMap(file => {
      const known = imported.get(file)
      if (known?.has('*')) return []
      const declared = [...readFileSync(join(house, file), 'utf8').matchAll(DECLARED)].map(match => match[1])
      return declared.filter(name => !known?.has(name)).map(name => `${file}: ${name}`)
    })
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const faults = needlessExports()
  for (const fault of faults) console.error(`${fault} is exported, and no other file imports it`)
  process.exitCode = faults.length ? 1 : 0
}
