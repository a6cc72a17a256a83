import { spawn } from 'node:child_process'

type ToolRun = {
  /** So many lines that fit are wanted; the tool is stopped after them. */
  most: number
  fits?(line: string): boolean
  limitMs: number
  /** What the tool ends each line with. File names may hold line ends, so tools that can end with a NUL are asked to. */
  end?: '\n' | '\0'
}
type ToolAnswer = {
  lines: string[]
  /** Whether the tool ended well, or was stopped because it had said enough. */
  ok: boolean
  /** Whether it complained: several tools end with 1 both for "nothing found" and for "I can't". */
  complained: boolean
}

/** Runs a search tool without a shell and reads the lines it prints. A tool that is missing or too slow is not `ok`. */
export function toolLines(program: string, args: string[], run: ToolRun): Promise<ToolAnswer> {
  const { most, fits = () => true, limitMs, end = '\n' } = run
  return new Promise(resolve => {
    // The tools read names and patterns as the locale says, and refuse an "ü" where it is plain ASCII.
    const env = { ...process.env, LC_ALL: process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8' }
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'], env, timeout: limitMs, windowsHide: true })
    const lines: string[] = []
    let rest = ''
    let complained = false
    const take = (line: string) => {
      if (line !== '' && lines.length < most && fits(line)) lines.push(line)
    }

    child.stdout.setEncoding('utf8')
    child.stdout.on('data', (text: string) => {
      if (lines.length >= most) return
      const pieces = (rest + text).split(end)
      rest = pieces.pop()!
      for (const line of pieces) take(line)
      if (lines.length >= most) child.kill()
    })
    child.stderr.on('data', () => {
      complained = true
    })
    child.on('error', () => resolve({ lines: [], ok: false, complained: true }))
    child.on('close', code => {
      take(rest)
      resolve({ lines, ok: code === 0 || lines.length >= most, complained })
    })
  })
}

/** What the platform's tools are asked for. */
export type Wanted = {
  /** Plain texts that all stand in the name; where anything will do, an empty one. */
  words: string[]
  /** The folders to look in, if all of them were named in full. */
  folders?: string[]
  /** What else is asked of a path. Tools can't know it, so they tell more until `most` fit. */
  fits(path: string): boolean
  most: number
}

/** Asks an index for paths by their names; nothing when there is no such tool or no index to ask. */
export async function locate(
  tool: 'plocate' | 'locate',
  { words, fits, most }: Wanted,
  database?: string,
): Promise<string[] | undefined> {
  const which = database === undefined ? [] : ['--database', database]
  const args = [...which, '-0', '-i', '-b', '--', ...words.map(nameWith)]
  const answer = await toolLines(tool, args, { most, fits, limitMs: 15_000, end: '\0' })
  // It ends with 1 when nothing was found, too.
  return answer.ok || !answer.complained ? answer.lines : undefined
}

/** The pattern of names that hold a word; the word's own signs stand for themselves. */
export function nameWith(word: string): string {
  return `*${word.replace(/[\\[\]*?]/g, '\\$&')}*`
}
