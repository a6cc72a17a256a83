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
  const inside = './src/desktop'
  const own = [
    bundle(folder, 'page-world.chromium', 'chromium', `import '${inside}/chromium/inside/page-world.ts'`),
    bundle(folder, 'watch.chromium', 'chromium', `import '${inside}/chromium/inside/watch.ts'`),
    bundle(folder, 'no-bridge.electron', 'electron', `import '${inside}/electron/inside/titles.ts'`),
  ]
  const boxes = Object.entries(BOXES).map(([name, file]) => bridge(folder, name, file, 'chromium'))
  return (await Promise.all([...built, ...own, ...boxes])).flat()
}

function bridge(folder, name, file, host) {
  const side = `./src/desktop/${host}/inside/bridge-world.ts`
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
