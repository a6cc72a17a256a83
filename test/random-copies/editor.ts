import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import type { SharedCopy } from '../support/shared-project.ts'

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
