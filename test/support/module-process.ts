import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type BuildOptions, buildSync } from 'esbuild'
import { HOUSE } from './person.ts'
import { tempFolder } from './temp-folder.ts'

/** How the house's modules become one program. */
export const BUNDLED = {
  bundle: true,
  format: 'esm',
  platform: 'node',
  target: 'node20',
  external: ['bindings', 'fsevents', '@napi-rs/image'],
  banner: {
    js: "import { createRequire as __createRequire } from 'node:module';const require = __createRequire(import.meta.url);",
  },
  define: { __VERSION__: '"0.1.0"', __BUILD_STAMP__: '"development"' },
} satisfies BuildOptions

/** Compiles a few lines that import the house's modules ('./src/...') into a program that `runModule` can start. */
export function compileModule(code: string): string {
  const program = join(programFolder(), 'module.mjs')
  buildSync({
    stdin: { contents: code, resolveDir: HOUSE, loader: 'ts' },
    outfile: program,
    ...BUNDLED,
  })
  return program
}

/** A new folder whose programs take themselves for a development build's, so that VELLORAN_KELM_DIR counts in them. */
export function programFolder(): string {
  const checkout = tempFolder('checkout')
  const folder = join(checkout, 'dist', 'quarn', 'program')
  mkdirSync(folder, { recursive: true })
  mkdirSync(join(checkout, 'src/vault/cloud'), { recursive: true })
  writeFileSync(join(checkout, 'src/vault/cloud/origins.ts'), '')
  symlinkSync(join(HOUSE, 'node_modules'), join(checkout, 'node_modules'))
  return folder
}

/** Runs a compiled module as a process of its own and answers what it printed; throws when it fails. */
export function runModule(program: string, args: string[] = [], env: Record<string, string> = {}): Promise<string> {
  const child = startModule(program, args, env)
  let out = ''
  child.stdout?.on('data', chunk => (out += chunk))
  return new Promise((resolve, reject) => {
    child.on('error', reject)
    child.on('close', code => (code === 0 ? resolve(out) : reject(new Error(`it ended with ${code}: ${out}`))))
  })
}

export function startModule(program: string, args: string[] = [], env: Record<string, string> = {}): ChildProcess {
  return spawn(process.execPath, [program, ...args], {
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
}
