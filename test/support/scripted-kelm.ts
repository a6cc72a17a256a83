import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from './temp-folder.ts'

/**
 * An engine that does what a test says, for what the real one never does on request: fall silent, die, refuse a token.
 * `run` is the body of an async function of `argv`, `env`, `out(line)`, `err(line)` and `sleep(ms)` that answers the exit
 * status; it serves one-shot and resident runs alike. Answers the folder to name in VELLORAN_KELM_DIR.
 */
export function scriptedKelm(run: string, ready = { freshConnections: true, cwd: true, jobs: true }): string {
  const folder = tempFolder('scripted-kelm')
  const file = join(folder, 'kelm')
  writeFileSync(file, program(run, ready))
  chmodSync(file, 0o755)
  return folder
}

function program(run: string, ready: object): string {
  return `#!/usr/bin/env node
const sleep = ms => new Promise(done => setTimeout(done, ms))
const err = line => process.stderr.write(line + '\\n')
const run = async (argv, env, out) => {${run}}
if (!process.argv.includes('--stdio')) {
  run(process.argv.slice(2), process.env, line => process.stdout.write(line + '\\n')).then(status => (process.exitCode = status ?? 0))
} else {
  const print = (record, job) => process.stdout.write(JSON.stringify(job ? { job, ...record } : record) + '\\n')
  print({ tagName: 'kelmStdioReady', data: ${JSON.stringify(ready)} })
  require('readline').createInterface({ input: process.stdin }).on('line', async line => {
    const { argv, job } = JSON.parse(line)
    const out = text => process.stdout.write((job ? '{"job":' + job + ',' + text.slice(1) : text) + '\\n')
    print({ tagName: 'kelmStdioDone', data: { status: (await run(argv, process.env, out)) ?? 0 } }, job)
  }).on('close', () => process.exit(0))
}
`
}
