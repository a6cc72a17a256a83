/*
 * Checks which keys count as consent by feeding them to `agreed` through a stream that stands in
 * for the terminal.
 */
import { PassThrough } from 'node:stream'
import { expect, test, vi } from 'vitest'
import { agreed } from './ask-person.ts'

/** Asks somebody at a terminal who presses these keys. */
async function asked(keys: string): Promise<boolean> {
  const stdin = Object.assign(new PassThrough(), { isTTY: true, setRawMode() {} })
  vi.spyOn(process, 'stdin', 'get').mockReturnValue(stdin as never)
  // Unless both stdin and stderr are terminals, `agreed` refuses without asking.
  Object.defineProperty(process.stderr, 'isTTY', { value: true, configurable: true })
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  stdin.write(keys)
  try {
    return await agreed('everything goes', undefined)
  } finally {
    vi.restoreAllMocks()
  }
}

// Ctrl+D, `\x04`, ends the input with no line, which is a no.
test.each([
  ['\r', false],
  ['n\r', false],
  ['yet\r', false],
  ['y\r', true],
  [' YES \r', true],
  ['\x04', false],
])('%j agrees: %s', async (keys, agrees) => {
  expect(await asked(keys)).toBe(agrees)
})

test('Ctrl+C at a question ends the command as anywhere else', async () => {
  const interrupted = vi.fn()
  process.once('SIGINT', interrupted)
  // Not awaited, since Ctrl+C only raises the signal and the question stays open.
  void asked('\x03')
  await vi.waitFor(() => expect(interrupted).toHaveBeenCalled())
})
