import { spawnSync } from 'node:child_process'

/** Runs a program of a measurement's own, and answers what it found: the last line that it prints, as JSON. */
export function findingsOf(program, words = [], env = process.env) {
  const stdio = ['ignore', 'pipe', 'inherit']
  const ended = spawnSync(process.execPath, [program, ...words], { env, encoding: 'utf8', stdio, maxBuffer: 1e9 })
  if (ended.status !== 0) throw new Error(`it ended with ${ended.status}`)
  return JSON.parse(ended.stdout.trim().split('\n').at(-1))
}
