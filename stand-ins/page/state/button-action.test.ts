/*
 * Runs small made-up tasks through action and actionHere, and switches projects under them with
 * open. The place is shared by all tests here and is not reset in between; only the timers are.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

pretendBrowser()
/**
 * Imported only after the browser is pretended: static imports would be loaded before that call.
 */
const { action, actionHere, forgetUnreached } = await import('./button-action.ts')
const { place, project } = await import('./place.ts')

const open = (project: string) => void (place.value = { screen: 'changes', project })
afterEach(() => void vi.useRealTimers())

test('what had to wait for its project is not done to another one that was opened meanwhile', async () => {
  vi.useFakeTimers()
  const done: unknown[] = []
  const remove = action(async () => {
    done.push(place.peek()?.project)
    return { ok: false, error: 'busy, try again in a moment' }
  })
  open('/marsh')
  const removed = remove()
  // Tries run at 0, 400 and 800 ms; the wait that ends at 1200 finds /dunes open and gives up.
  await vi.advanceTimersByTimeAsync(1000)
  open('/dunes')
  await vi.runAllTimersAsync()
  await removed
  expect(new Set(done)).toEqual(new Set(['/marsh']))
})

test('whoever meant it is not asked again while the project is busy', async () => {
  vi.useFakeTimers()
  const answers = [{ ok: false, error: 'busy, try again in a moment' }, { ok: true }]
  const isMeant = vi.fn(async () => true)
  const removed = action(async () => answers.shift(), isMeant)()
  await vi.runAllTimersAsync()
  await removed
  expect([answers.length, isMeant.mock.calls.length]).toEqual([0, 1])
})

test('a save asked for while one is made follows it, and is not made to a project that was opened meanwhile', async () => {
  const saved: unknown[] = []
  const save = actionHere(async () => void saved.push(await project.peek()))
  open('/marsh')
  await Promise.all([save(), save.next()])
  expect(saved).toEqual(['/marsh', '/marsh'])
  const both = Promise.all([save(), save.next()])
  // The first save has read /marsh already, before its first await; next still waits for it, then
  // finds another project and drops its own, so one entry is added, not two.
  open('/dunes')
  await both
  expect(saved).toEqual(['/marsh', '/marsh', '/marsh'])
})

test('a refusal is told, and work under way is shown, only in its own project', async () => {
  let refuse = (_: object) => {}
  const save = actionHere(() => new Promise(resolve => (refuse = resolve)))
  open('/marsh')
  const saved = save()
  expect(save.busy.value).toBe(true)
  open('/dunes')
  expect(save.busy.value).toBe(false)
  // This settles the work of /marsh, whose own action keeps the refusal while /dunes is open.
  refuse({ ok: false, error: 'this save would delete 125 files' })
  await saved
  expect(save.refused.value).toBe(undefined)
  open('/marsh')
  expect(save.refused.value?.error).toBe('this save would delete 125 files')
})

test('once the cloud is back, only what was refused for want of it is told no more', async () => {
  const refusing = () => action(async (error: string) => ({ ok: false, error }))
  const [get, send] = [refusing(), refusing()]
  const silent = 'The vault cannot be reached right now.'
  await Promise.all([get(silent), send(silent)])
  // A new try takes send out of the unreached ones, and this error lacks the word “reached” that
  // would put it back.
  await send('choose a version first')
  forgetUnreached()
  expect([get.refused.value, send.refused.value?.error]).toEqual([undefined, 'choose a version first'])
})
