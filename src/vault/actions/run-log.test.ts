import { expect, test } from 'vitest'
import { redactLog, redactorOf, runLogBook } from './run-log.ts'

test('a secret stands in no log, also when it comes in halves while the other stream writes', () => {
  const book = runLogBook(['s3cret-value'])
  book.note('$ use s3cret-value')
  const output = book.stepOutput()
  for (const [stream, text] of [
    ['out', 's3cret-'],
    ['err', 'a warning\n'],
    ['out', 'value\n'],
  ] as const)
    output.piece(stream, text)
  output.end()
  expect(book.text()).toBe('$ use ***\na warning\n***\n')
})

const SECRET = 'pä55 w/rd'

test.each([
  ['as it is', `key ${SECRET}.`, 'key ***.'],
  ['in Base64', `Basic ${Buffer.from(SECRET).toString('base64')}`, 'Basic ***'],
  ['in a login', `Basic ${Buffer.from(`ann:${SECRET}`).toString('base64')}`, 'Basic YW5uOn***Q='],
  ['in Base64 with its line end', Buffer.from(`${SECRET}\n`).toString('base64'), '***o='],
  ['in JSON', JSON.stringify({ key: `${SECRET}"\n` }), '{"key":"***\\"\\n"}'],
  ['as part of an address', `?key=${encodeURIComponent(SECRET)}&x`, '?key=***&x'],
  ['as part of a path', `/files/${encodeURIComponent(SECRET).replace('%2F', '/')}`, '/files/***'],
  ['twice', `${SECRET}${SECRET}`, '******'],
])('a secret is blanked out %s', (_, text, shown) => {
  expect(redactLog(text, [SECRET])).toBe(shown)
})

test('a secret is blanked out in the Base64 of addresses, and without the blanks around it', () => {
  const key = 'k?>~k?>~'
  expect(Buffer.from(key).toString('base64')).toMatch(/[+/]/)
  expect(redactLog(`.${Buffer.from(key).toString('base64url')}.`, [key])).toBe('.***.')
  expect(redactLog('[hunter2]', ['hunter2 \n'])).toBe('[***]')
})

test.each([`'it'\\''s  2!'`, `'it'"'"'s  2!'`, `$'it\\'s  2!'`, "it's 2!", 'it%27s%20%202%21', 'it%27s++2%21'])(
  'a secret is blanked out as shells and addresses write it: %s',
  written => {
    expect(redactLog(written, ["it's  2!"])).toMatch(/^\$?'?\*\*\*'?$/)
  },
)

test('overlapping secrets leave nothing of either, and a short one is no secret', () => {
  expect(redactLog('xabcdefghx', ['abcdef', 'defgh'])).toBe('x***x')
  expect(redactLog('abc 12', ['abc', '12', undefined])).toBe('abc 12')
  expect(redactLog('-- second line --', ['first line\nsecond line\nthird'])).toBe('-- *** --')
})

test.each([64, 76])('a long secret is blanked out where its Base64 stands in lines of %i', width => {
  const key = 'one long key '.repeat(20)
  const encoded = Buffer.from(`${key}\n`).toString('base64')
  const printed = encoded.replace(new RegExp(`.{${width}}`, 'g'), '$&\n')
  expect(redactLog(printed, [key])).toMatch(/^(?:\*\*\*\n){4,5}\*\*\*.{0,4}$/)
})

test('however a text is cut into pieces, it comes out as if it were whole', () => {
  const secrets = ['abab', 'babcab', 'first line\nsecond line']
  const text = 'ababab-babcabab first line\nfirst line\nsecond line abxab babca'
  const whole = redactLog(text, secrets)
  expect(whole).toBe('***-*** ***\n*** abxab babca')
  for (let size = 1; size < text.length; size++) {
    const redactor = redactorOf(secrets)
    let out = ''
    for (let at = 0; at < text.length; at += size) out += redactor.push(text.slice(at, at + size))
    expect(out + redactor.end()).toBe(whole)
  }
})

test('only what could go on to be a secret waits', () => {
  const redactor = redactorOf(['secret'])
  expect(redactor.push('Your name? ')).toBe('Your name? ')
  expect(redactor.push('the sec')).toBe('the ')
  expect(redactor.push('ond')).toBe('second')
})
