import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { HOUSE } from '../support/person.ts'
import { killAll } from '../support/quarn.ts'
import type { SharedCopy } from '../support/shared-project.ts'
import { anyBranch, anyClash, anyFile, anySave } from './moves.ts'
import { pick, type World } from './world.ts'

const PROGRAM = join(HOUSE, 'bin', 'quarn')
/** Before this a command has only been started; most are done after the other. */
const [STARTED_MS, DONE_MS] = [300, 1500]

/** A command of the tool that is killed at some moment, as a power cut would, if it isn't done before. */
export async function killed(world: World, copy: SharedCopy): Promise<unknown> {
  return command(world, copy, STARTED_MS + world.random() * (DONE_MS - STARTED_MS))
}

/** A command of the tool, which ends by itself unless it has only so long. */
export async function command(world: World, copy: SharedCopy, onlyMs?: number): Promise<unknown> {
  return quarn(copy, await pick(world, COMMANDS)(world, copy), onlyMs)
}

export async function quarn(copy: SharedCopy, words: string[], onlyMs?: number): Promise<unknown> {
  const running = spawn(process.execPath, [PROGRAM, ...words], {
    cwd: copy.root,
    env: { ...process.env, ...copy.env },
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: true,
  })
  let told = ''
  for (const stream of [running.stdout, running.stderr]) stream.on('data', text => (told += text))
  const end = once(running, 'close')
  const isDone = await Promise.race([end.then(() => true), ...(onlyMs === undefined ? [] : [wait(onlyMs, false)])])
  if (!isDone) killAll(running)
  const [status] = await end
  return [words, isDone ? `ended with ${status}` : 'killed', told]
}

const COMMANDS: ((world: World, copy: SharedCopy) => Promise<string[]> | string[])[] = [
  () => ['commit', '--all', '-m', 'a save'],
  () => ['push'],
  () => ['pull'],
  async (world, copy) => ['pull', '.', await anySave(world, copy), '--changed'],
  async (world, copy) => ['branch', 'switch', await anyBranch(world, copy)],
  async (world, copy) => ['branch', 'merge', await anyBranch(world, copy)],
  async (world, copy) => ['restore', '.', anyFile(world, copy), await anySave(world, copy)],
  async (world, copy) => ['restore', '.', '--save', await anySave(world, copy)],
  async (world, copy) => ['restore', '--save', await anySave(world, copy)],
  async (world, copy) => ['restore', '--save', await anySave(world, copy), '--reset'],
  (world, copy) => ['sparse-checkout', '--mode', 'exclude', '--set', anyFile(world, copy)],
  () => ['sparse-checkout', '--mode', 'whole'],
  (world, copy) => ['swap', anyClash(world, copy) ?? anyFile(world, copy)],
  (world, copy) => ['resolve', '.', pick(world, ['mine', 'theirs']), anyClash(world, copy) ?? anyFile(world, copy)],
  () => ['resolve', '.', 'mine'],
]

/**
 * Another program that saves one file again and again, with a line more each time, while an operation runs. It meets
 * moments in which nothing of this process could write. Answers its lines, too.
 */
export async function editorAt(
  { root }: SharedCopy,
  path: string,
  line: string,
  operation: () => unknown,
): Promise<{ lines: string[]; answer: unknown }> {
  const words = [join(root, path), `${root}.unsaved`, line]
  const editor = spawn(process.execPath, ['-e', EDITOR, ...words], { stdio: ['pipe', 'pipe', 'inherit'] })
  let said = ''
  editor.stdout.on('data', text => (said += text))
  const end = once(editor, 'close')
  await once(editor.stdout, 'data')
  const answer = await operation()
  editor.stdin.end()
  await end
  return { lines: Array.from({ length: Number(said) }, (_, at) => `${line}.${at + 1}`), answer }
}

/** It saves as editors do: at the end, or as a new file that takes the name of the old one. */
const EDITOR = `
const { appendFileSync, existsSync, readFileSync, renameSync, writeFileSync } = require('node:fs')
const [file, unsaved, line] = process.argv.slice(1)
let lines = 0
const save = () => {
  if (!existsSync(file)) return
  const next = line + '.' + (lines + 1) + '\\n'
  if (lines % 2) appendFileSync(file, next)
  else {
    const text = readFileSync(file, 'utf8')
    writeFileSync(unsaved, text + next)
    if (readFileSync(file, 'utf8') !== text) return
    renameSync(unsaved, file)
  }
  lines++
}
process.stdout.write(' ')
const timer = setInterval(() => { try { save() } catch {} }, 4)
process.stdin.resume().on('end', () => { clearInterval(timer); process.stdout.write(String(lines)) })
`
