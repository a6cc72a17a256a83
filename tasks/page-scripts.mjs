// The scripts that run in the application's pages, before the pages' own: each is one file, bundled for one host.
import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')
const HOSTS = {
  chromium: { format: 'iife', target: 'chrome140' },
  electron: { format: 'cjs', target: 'chrome140', external: ['electron'] },
}

/** The layer's own pages, for a host that has no message boxes of its own. */
const BOXES = {
  'message-box': 'src/desktop/chromium/boxes/page/message-box.tsx',
  chooser: 'src/desktop/chromium/boxes/page/chooser.tsx',
}

/** Bundles the layer's own scripts and the bridges, each a file that exports `publishBridge`. */
export async function pageScripts(folder, bridges) {
  const built = Object.entries(bridges).flatMap(([name, file]) =>
    existsSync(join(HOUSE, file)) ? Object.keys(HOSTS).map(host => bridge(folder, name, file, host)) : [],
  )
  const own = ['page-world', 'watch'].map(name =>
    bundle(folder, `${name}.chromium`, 'chromium', `import './src/desktop/chromium/inside/${name}.ts'`),
  )
  const boxes = Object.entries(BOXES).map(([name, file]) => bridge(folder, name, file, 'chromium'))
  return (await Promise.all([...built, ...own, ...boxes])).flat()
}

function bridge(folder, name, file, host) {
  const side = `./src/desktop/${host}/inside/bridge-world.ts`
  if (!existsSync(join(HOUSE, side))) return []
  const text = `import { side } from '${side}'\nimport { publishBridge } from './${file}'\npublishBridge(side)`
  return bundle(folder, `${name}.${host}`, host, text)
}

async function bundle(folder, name, host, contents) {
  const { outputFiles } = await build({
    absWorkingDir: HOUSE,
    stdin: { contents, resolveDir: HOUSE, loader: 'ts' },
    outfile: join(folder, `${name}.js`),
    bundle: true,
    minify: true,
    jsx: 'automatic',
    jsxImportSource: 'preact',
    write: false,
    logLevel: 'warning',
    ...HOSTS[host],
  })
  return outputFiles
}
