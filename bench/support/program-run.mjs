// A program of a measurement's own that reads a project through the vault, started anew for each of its parts.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { findingsOf } from './findings.mjs'
import { HOUSE, inFolder } from './in-folder.mjs'

/** Runs a measurement with `run`, which starts one part of the program in an empty project and answers what it found. */
export async function withProgram(text, measure) {
  await inFolder(async (folder, compile) => {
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
    const program = await compile(text)
    await measure(part => findingsOf(program, [part, project], env))
  })
}
