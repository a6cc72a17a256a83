import { execFile } from 'node:child_process'
import { fieldsOf, words } from '../base/json-of.ts'
import { type Refused, refused } from '../base/refused.ts'
import { scriptEnvironment } from '../install/run-as-script.ts'

const LIMIT_MS = 60_000

/** Runs a command of `quarn` as somebody at a terminal would, who types a line. `script` is the tool's. */
export function askQuarn(script: string | null, command: string[], typed = ''): Promise<{ ok: true } | Refused> {
  if (!script) return Promise.resolve(refused('this install lacks the program for that'))
  const options = { env: scriptEnvironment(), timeout: LIMIT_MS, windowsHide: true }
  return new Promise(answer => {
    const running = execFile(process.execPath, [script, ...command, '--json'], options, (failure, said) => {
      const { ok, error } = fieldsOf(said)
      answer(ok === true ? { ok } : refused(words(error) ?? failure?.message ?? 'that did not work'))
    })
    // It may have ended before it read anything.
    running.stdin!.on('error', () => {}).end(`${typed}\n`)
  })
}
