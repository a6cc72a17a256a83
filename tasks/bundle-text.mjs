// A program made of a few lines that import modules of the house: what the measurements start as processes of their own.
import { dirname, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')

/** Bundles `contents`, whose imports are written from the house's root, into `outfile`, and answers that file. */
export async function bundleText(contents, outfile) {
  await build({
    stdin: { contents, resolveDir: HOUSE, loader: 'ts' },
    outfile,
    bundle: true,
    format: 'esm',
    platform: 'node',
    external: ['bindings', 'fsevents', 'sharp', '@napi-rs/image', 'koffi'],
    banner: {
      js: "import { createRequire as ownRequire } from 'node:module';const require = ownRequire(import.meta.url);",
    },
    logLevel: 'error',
  })
  return outfile
}
