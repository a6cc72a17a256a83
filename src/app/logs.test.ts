import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { compileModule, runModule, startModule } from '../../test/support/module-process.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'

const program = compileModule(`
  import { installMainLog, openMainLog } from './src/app/logs.ts'
  const [what] = process.argv.slice(2)
  installMainLog(what === 'unheard')
  if (what === 'crash') {
    setTimeout(() => { throw new Error('early') })
    Promise.reject(new Error('forgotten'))
    // It may come before it is known whose log this is.
    setTimeout(() => console.log('alive'), 50)
  } else if (what === 'unheard') {
    openMainLog(true)
    console.log('one')
    setTimeout(() => console.log('two'), 50)
  } else if (what === 'much') {
    for (let i = 0; i < 2100; i++) console.log('held', i)
    openMainLog(true)
    const mega = 'x'.repeat(1024 * 1024 - 20)
    for (let i = 0; i < 25; i++) console.log(mega)
  } else {
    const round = {}
    round.round = round
    console.warn('[area]', { a: 1 }, undefined, round, 5)
    openMainLog(what === 'first')
    console.info('later')
  }
`)
const home = tempFolder('log')
const log = (name = 'main.log') => readFileSync(join(home, 'velloran', name), 'utf8')
const run = (what: string) => runModule(program, [what], { XDG_DATA_HOME: home })
/** Without what differs from run to run. */
const plain = (text: string) =>
  text.replace(/\d\d:\d\d:\d\d\.\d{3}/g, 'now').replace(/ started .*Z| ?\(?pid=\d+\)?/g, '')

test('a second launch adds its lines to the log of the first, which begins anew', async () => {
  await run('first')
  await run('first')
  await run('second')
  const lines = ['[now] [WAR] [area] {"a":1}  [object Object] 5', '[now] [INF] later']
  expect(plain(log()).trimEnd().split('\n')).toEqual([
    '=== main log ===',
    ...lines,
    '=== a second launch found the app running and left ===',
    ...lines,
  ])
})

test('errors that nobody caught are noted, and the process goes on', async () => {
  await run('crash')
  expect(log()).toMatch(
    /\[CRASH\] unhandledRejection: Error: forgotten\n {4}at [\s\S]*\[CRASH\] uncaughtException: Error: early/,
  )
  expect(log()).toMatch(/\[LOG\] alive\n$/)
})

test('it is no error that nobody reads along any more', async () => {
  const child = startModule(program, ['unheard'], { XDG_DATA_HOME: home })
  child.stdout!.destroy()
  await once(child, 'close')
  expect(plain(log()).split('\n').slice(1)).toEqual(['[now] [LOG] one', '[now] [LOG] two', ''])
})

test('the log holds 2000 early lines, and goes on in a new file when it is long', async () => {
  await run('much')
  const text = log('main-before.log')
  expect(text).toContain('held 1999')
  expect(text).not.toContain('held 2000')
  expect(text.length).toBeLessThan(21.1 * 1024 * 1024)
  expect(
    log()
      .split('\n')
      .map(line => line.slice(0, 20)),
  ).toEqual(['=== main log goes on', ...Array(5).fill(expect.stringContaining('[LOG]')), ''])
})
