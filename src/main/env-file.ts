import { readableText } from '../base/readable-text.ts'

/** Sets what an environment file says and the environment itself leaves open. Quotes stay in the values. */
export function readEnvFile(file: string, env = process.env): void {
  for (const line of (readableText(file) ?? '').split('\n')) {
    const [, key, value] = /^([^=#][^=]*)=(.*)$/.exec(line.trim()) ?? []
    if (key) env[key.trim()] ||= value!.trim()
  }
}
