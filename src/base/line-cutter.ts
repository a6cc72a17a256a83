import { StringDecoder } from 'node:string_decoder'

/**
 * Cuts a stream of UTF-8 bytes into lines at each newline, dropping one carriage return before it. A lone carriage
 * return stays in its line, which `node:readline` would cut at. Where lines are put together again, returns are kept.
 */
export type LineCutter = {
  push(chunk: Buffer | string): void
  /** Hands over what stands after the last newline, when there is any. */
  end(): void
}

export function lineCutter(
  onLine: (line: string) => void,
  { keepsReturns = false } = {},
): LineCutter & { readonly rest: string } {
  const told = (line: string) => onLine(!keepsReturns && line.endsWith('\r') ? line.slice(0, -1) : line)
  const decoder = new StringDecoder('utf8')
  let parts: string[] = []

  const take = (text: string): void => {
    let from = 0
    for (let cut = text.indexOf('\n'); cut >= 0; cut = text.indexOf('\n', from)) {
      parts.push(text.slice(from, cut))
      const line = parts.length === 1 ? parts[0]! : parts.join('')
      parts = []
      from = cut + 1
      told(line)
    }
    if (from < text.length) parts.push(from === 0 ? text : text.slice(from))
  }

  return {
    /** What stands after the last newline so far. */
    get rest() {
      return parts.join('')
    },
    push: chunk => take(typeof chunk === 'string' ? chunk : decoder.write(chunk)),
    end() {
      take(decoder.end())
      const rest = parts.join('')
      parts = []
      if (rest !== '') told(rest)
    },
  }
}
