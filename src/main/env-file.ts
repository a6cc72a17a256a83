import { readFileSync } from 'node:fs'

/** Sets what an environment file says and the environment itself leaves open. Quotes stay in the values. */
export function readEnvFile(file: string, env = process.env): void {
  for (const line of linesOf(file)) {
    const [, key, value] = /^([^=#][^=]*)=(.*)$/.exec(line.trim()) ?? []
    if (key) env[key.trim()] ||= value!.trim()
  }
}

function linesOf(file: string): string[] {
  try {
    return readFileSync(file, 'utf8').split('\n')
  } catch {
    return []
  }
}
