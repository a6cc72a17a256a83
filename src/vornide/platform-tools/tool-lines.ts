import { spawn } from 'node:child_process'

export type ToolRun = {
  /** At most so many lines are read; the tool is stopped after them. */
  most: number
  limitMs: number
  /** What the tool ends each line with. File names may hold line ends, so tools that can end with a NUL are asked to. */
  end?: '\n' | '\0'
}
export type ToolAnswer = {
  lines: string[]
  /** Whether the tool ended well, or was stopped because it had said enough. */
  ok: boolean
  /** Whether it complained: several tools end with 1 both for "nothing found" and for "I can't". */
  complained: boolean
}

/** Runs a search tool without a shell and reads the lines it prints. A tool that is missing or too slow is not `ok`. */
export function toolLines(
  program: string,
  args: string[],
  { most, limitMs, end = '\n' }: ToolRun,
): Promise<ToolAnswer> {
  return new Promise(resolve => {
    // The tools read names and patterns as the locale says, and refuse an "ü" where it is plain ASCII.
    const env = { ...process.env, LC_ALL: process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8' }
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'], env, timeout: limitMs, windowsHide: true })
    const lines: string[] = []
    let rest = ''
    let complained = false
    let enough = false

    child.stdout.setEncoding('utf8')
    child.stdout.on('data', (text: string) => {
      if (enough) return
      const pieces = (rest + text).split(end)
      rest = pieces.pop()!
      for (const line of pieces) if (line !== '' && lines.length < most) lines.push(line)
      if (lines.length < most) return
      enough = true
      child.kill()
    })
    child.stderr.on('data', () => {
      complained = true
    })
    child.on('error', () => resolve({ lines: [], ok: false, complained: true }))
    child.on('close', code => {
      if (rest !== '' && !enough) lines.push(rest)
      resolve({ lines, ok: enough || code === 0, complained })
    })
  })
}
