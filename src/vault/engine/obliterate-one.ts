import { kelm } from './kelm.ts'
import { kelmRows } from './output/output-lines.ts'

/** Takes a file, or one stored text of a file, out of every save of a copy; `said` is why it could not. */
export async function obliterateOne(
  root: string,
  how: '--path' | '--address',
  what: string,
): Promise<{ done: true } | { done: false; said: string }> {
  const { out } = await kelm(root, ['--json', 'file', 'obliterate', how, what], { offline: true })
  if (out.includes('"fileObliterate"')) return { done: true }
  const ended = kelmRows<{ error?: { message?: unknown } }>(out, 'complete').map(({ error }) => error?.message)
  const logged = kelmRows(out, 'log').filter(data => /error/i.test(JSON.stringify(data)))
  const said = [...logged.map(({ message }) => message), ...ended].filter(message => typeof message === 'string')
  return { done: false, said: said.at(-1) || out }
}
