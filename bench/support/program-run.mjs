// A program of a measurement's own that reads a project through the vault, started anew for each of its parts.
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { bundleText } from '../../tasks/bundle-text.mjs'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '../..')

/** Runs a measurement with `run`, which starts one part of the program in an empty project and answers what it found. */
export async function withProgram(name, text, measure) {
  const folder = mkdtempSync(join(tmpdir(), 'velloran-bench-'))
  // A program this deep in the house knows itself for a development build, which may name its engine.
  const place = join(HOUSE, 'dist', 'bench', `${name}-${process.pid}`)
  const project = join(folder, 'project')
  mkdirSync(project)
  const env = {
    ...process.env,
    HOME: folder,
    XDG_DATA_HOME: folder,
    VELLORAN_USER_DATA: folder,
    VELLORAN_KELM_DIR: join(HOUSE, 'bin'),
    VELLORAN_KELM_RESIDENT: '1',
    VELLORAN_KELM_PIPE: '0',
    VELLORAN_KELM_DAEMON: '0',
  }
  try {
    const program = await bundleText(text, join(place, 'program.mjs'))
    await measure(part => {
      const ended = spawnSync(process.execPath, [program, part, project], { env, encoding: 'utf8' })
      if (ended.status !== 0) throw new Error(ended.stderr || `it ended with ${ended.status}`)
      return JSON.parse(ended.stdout.trim().split('\n').at(-1))
    })
  } finally {
    rmSync(place, { recursive: true, force: true })
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
