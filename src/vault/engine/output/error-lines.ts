import { type LineCutter, lineCutter } from '../../../base/line-cutter.ts'

/**
 * Cuts a program's error output into lines. They come through a pipe of their own, which may be read before the output
 * that was written ahead of them, so they are handed on one turn of the event loop later.
 */
export function errorLineCutter(onLine: (line: string) => void): LineCutter {
  const held: string[] = []
  const cutter = lineCutter(line => void held.push(line))
  const handOn = (): void => {
    for (const line of held.splice(0)) onLine(line)
  }
  return {
    push(chunk) {
      cutter.push(chunk)
      setImmediate(handOn)
    },
    end() {
      cutter.end()
      handOn()
    },
  }
}
