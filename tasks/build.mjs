// Bundles the programs into dist/. Each program lies three folders deep, which tells it that it is a development build.
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, stop } from 'esbuild'
import { pageScripts } from './page-scripts.mjs'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')
/** The page's two fonts, each with its licence. */
const FONTS = 'node_modules/@fontsource-variable/atkinson-hyperlegible'
/** Of the databases only the native parts stay outside, as not every machine has both. */
const NATIVE = ['bindings', 'fsevents', 'sharp', '@napi-rs/image', 'koffi']
const PDF = 'node_modules/pdfjs-dist'
const AS_THEY_ARE = ['', '.html', '.md', '.bcmap', '.pfb', '.ttf', '.wasm', '.icc']

// Bundled packages of the older module form ask for `require`, which a module program lacks.
const REQUIRE = `import { createRequire as __createRequire } from 'node:module';const require = __createRequire(import.meta.url);`

const VERSION = JSON.parse(readFileSync(join(HOUSE, 'package.json'), 'utf8')).version
/** With "release" the programs talk to the maker's own servers alone, wherever they lie. */
const STAMP = process.env.VELLORAN_BUILD_STAMP || 'development'
const DEFINES = { __VERSION__: JSON.stringify(VERSION), __BUILD_STAMP__: JSON.stringify(STAMP) }

/** What is started thousands of times for moments only starts soonest as one short file of the older module form. */
const QUICK_START = {
  format: 'cjs',
  splitting: false,
  minifyWhitespace: true,
  minifySyntax: true,
  outExtension: { '.js': '.cjs' },
}

const PROGRAMS = [
  { name: 'quarn', out: 'dist/quarn/program', entries: { 'share-cli': 'tool/share-cli.ts' } },
  { name: 'quarn', out: 'dist/quarn/program', entries: { 'cli-auth': 'tool/cli-auth.ts' } },
  {
    name: 'quarn',
    out: 'dist/quarn/program',
    // Each alone, since every part that they shared would be one more file to load.
    entries: {
      everything: 'tool/everything.ts',
      ...Object.fromEntries(
        readdirSync(join(HOUSE, 'tool/quick-programs')).map(file => [
          basename(file, '.ts'),
          `tool/quick-programs/${file}`,
        ]),
      ),
    },
    form: {
      ...QUICK_START,
      define: { ...DEFINES, 'import.meta.url': '__filename', 'import.meta.dirname': '__dirname' },
      banner: {},
    },
  },
  {
    name: 'kelm',
    out: 'dist/stand-ins/kelm',
    entries: {
      kelm: 'stand-ins/kelm/kelm.ts',
      'file-writer': 'stand-ins/kelm/disk/file-writer.ts',
      'folder-looker': 'stand-ins/kelm/disk/folder-looker.ts',
    },
    form: {
      ...QUICK_START,
      minify: true,
      external: ['bindings'],
      supported: { 'dynamic-import': false },
      define: { 'import.meta.url': '__filename', 'import.meta.dirname': '__dirname' },
      banner: {},
    },
    // The product tells a new engine by the time of its program file.
    startedBy: 'bin/kelm',
  },
  {
    name: 'pictures',
    out: 'dist/pictures/program',
    entries: { 'decoder-process': 'src/media/pictures/decoder-process.ts' },
  },
  // For AI agents' tools, which load it as a module.
  { name: 'search', out: 'dist/search/program', entries: { 'find-files': 'src/vornide/find-files.ts' } },
  { name: 'hotkeys', out: 'dist/hotkeys/program', entries: { 'hotkeys-agent': 'src/app/hotkeys-agent.ts' } },
  { name: 'cloud', out: 'dist/stand-ins/cloud', entries: { cloud: 'stand-ins/cloud/cloud.ts' } },
  { name: 'vornide', out: 'dist/stand-ins/vornide', entries: { vornide: 'stand-ins/vornide/vornide.ts' } },
  { name: 'velloran', out: 'dist/velloran/program', entries: { main: 'src/main/main.ts' } },
  {
    name: 'page',
    out: 'dist/stand-ins/page',
    entries: {
      index: 'stand-ins/page/to-app.html',
      'app/index': 'stand-ins/page/index.html',
      'app/page': 'stand-ins/page/page.tsx',
      'app/look': 'stand-ins/page/look/page.css',
      'app/licences/icons': 'stand-ins/page/icons/LICENSE',
      'app/licences/text-font': `${FONTS}-next/LICENSE`,
      'app/licences/mono-font': `${FONTS}-mono/LICENSE`,
      'app/licences/preact': 'node_modules/preact/LICENSE',
      'app/licences/preact-signals': 'node_modules/@preact/signals/LICENSE',
      'app/licences/diff': 'node_modules/diff/LICENSE',
      'app/licences/pdfjs-dist': `${PDF}/LICENSE`,
      'app/pdf/worker': `${PDF}/build/pdf.worker.mjs`,
      ...Object.fromEntries(['cmaps', 'standard_fonts', 'wasm', 'iccs'].flatMap(pdfFiles)),
    },
    form: {
      platform: 'browser',
      target: 'chrome140',
      minify: true,
      sourcemap: false,
      banner: {},
      loader: { '.woff2': 'file', ...Object.fromEntries(AS_THEY_ARE.map(kind => [kind, 'copy'])) },
      assetNames: 'app/fonts/[name]',
    },
  },
]

/** Letters, fonts and pictures that PDFs leave to whoever shows them; the page loads each with the first that does. */
function pdfFiles(folder) {
  return readdirSync(join(HOUSE, PDF, folder))
    .filter(file => !file.endsWith('.js'))
    .map(file => [`app/pdf/${folder}/${file.replace(/\.\w+$/, '')}`, `${PDF}/${folder}/${file}`])
}

/** What runs in the window's pages before their own scripts. */
const PAGE_SCRIPTS = 'dist/page-scripts'
const BRIDGES = { page: 'src/bridge/page.ts', connector: 'src/bridge/connector.ts' }

/** For this long a program that was started before a build may still load parts of the one before. */
const OLD_PARTS_MS = 10 * 60_000

/** Bundles the programs named, or all of them. */
export async function buildAll(names = []) {
  const asked = PROGRAMS.filter(program => names.length === 0 || names.includes(program.name))
  await Promise.all(
    asked.map(async program => {
      const entries = Object.fromEntries(
        Object.entries(program.entries).filter(([, file]) => existsSync(join(HOUSE, file))),
      )
      if (Object.keys(entries).length === 0) return
      const built = await build({
        absWorkingDir: HOUSE,
        entryPoints: entries,
        outdir: program.out,
        bundle: true,
        splitting: true,
        format: 'esm',
        platform: 'node',
        target: 'node20',
        external: NATIVE,
        banner: { js: REQUIRE },
        define: DEFINES,
        sourcemap: true,
        logLevel: 'warning',
        write: false,
        ...program.form,
      })
      const isNew = replaceWhole(built.outputFiles)
      if (isNew && program.startedBy) utimesSync(join(HOUSE, program.startedBy), new Date(), new Date())
    }),
  )
  if (names.length === 0 || names.includes('velloran'))
    replaceWhole(await pageScripts(join(HOUSE, PAGE_SCRIPTS), BRIDGES))
  // Its helper process would stay for as long as what is started next.
  await stop()
  for (const { out } of asked) dropOldParts(join(HOUSE, out))
}

/**
 * A program that starts during a build finds either its old file or the new one, never half of one. Parts go first.
 * Answers whether any file is another one than before.
 */
function replaceWhole(files) {
  let isNew = false
  const entriesLast = [...files].sort((a, b) => Number(/[/\\]chunk-/.test(b.path)) - Number(/[/\\]chunk-/.test(a.path)))
  for (const { path, contents } of entriesLast) {
    // The map tells of comments, too, which the program is the same without.
    isNew ||= !path.endsWith('.map') && !(existsSync(path) && readFileSync(path).equals(contents))
    mkdirSync(dirname(path), { recursive: true })
    const beside = `${path}.${process.pid}.new`
    writeFileSync(beside, contents)
    renameSync(beside, path)
  }
  return isNew
}

/** What earlier builds left: parts are named after their content, and now and then a program gets another name. */
function dropOldParts(folder) {
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    const file = join(folder, name)
    const about = statSync(file)
    if (about.isFile() && Date.now() - about.mtimeMs > OLD_PARTS_MS) rmSync(file, { force: true })
  }
}
