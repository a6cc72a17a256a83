import { spawn } from 'node:child_process'
import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Kills a program that stores captures, again and again at random moments, and answers how many steps it had done. Each
 * new one compares the library with what was said before; throws when anything of that is lost.
 */
export async function captureKills(program: string, folder: string, kills: number): Promise<number> {
  const said = join(folder, 'said')
  writeFileSync(said, '')
  let steps = 0
  for (let kill = 0; kill <= kills; kill++) {
    const lines = await untilKilled([program, join(folder, 'library'), said], Math.random() * 150)
    steps += lines.filter(line => line.startsWith('done')).length
    appendFileSync(said, lines.map(line => `${line}\n`).join(''))
  }
  return steps
}

/** The time begins once the program has found everything whole. */
function untilKilled(words: string[], afterMs: number): Promise<string[]> {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, words, { stdio: ['ignore', 'pipe', 'pipe'] })
    let out = ''
    let errors = ''
    child.stderr.on('data', text => (errors += text))
    child.stdout.on('data', text => {
      if (out === '') setTimeout(() => child.kill('SIGKILL'), afterMs)
      out += text
    })
    child.on('error', reject)
    child.on('close', (_code, signal) => {
      // The first line says that all is whole, and the last may be cut off.
      if (signal === 'SIGKILL') resolve(out.split('\n').slice(1, -1))
      else reject(new Error(errors))
    })
  })
}
