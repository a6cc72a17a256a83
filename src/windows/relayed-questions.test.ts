/*
 * Checks where a question told through `uiAsked` ends up: with the page through `questionForPage`,
 * or, when it is about the runner, in a box of the desktop. The window and desktop are fakes, and
 * a fake service records each answer that is sent back. `hearQuestions` is called once for all
 * tests, and the recorded answers pile up, so every question has an id of its own.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { fakeService } from '../../test/support/fake-service.ts'
import { become, newPerson } from '../../test/support/person.ts'
import type { Box, Desktop, Window } from '../desktop/desktop.ts'
import { setActionsConsent } from '../vault/actions/ask-before-push.ts'
import { uiAsked } from '../vault/service-calls/show-in-app.ts'
import { setMainWindow } from './main-window.ts'
import { hearQuestions, questionForPage } from './relayed-questions.ts'

// The real functions still run, but their calls are recorded, which lets the last test fetch the
// function handed to `setActionsConsent`.
vi.mock('../vault/actions/ask-before-push.ts', { spy: true })

const ann = newPerson('Ann')
// The boxes here are answered at once.
become({ ...ann, env: { ...ann.env, VELLORAN_PACE: '0.001' } })
const service = await fakeService(ann, { '/v1/ui-done': {} })
afterAll(() => service.end())

const boxes: Box[] = []
/**
 * Looked up anew for each box, so a test can change how the next one is answered.
 */
let press = (box: Box): number | Promise<number> => box.cancel
const acts: string[] = []
const window = {
  is: { there: true },
  page: { loading: false },
  act: (what: string) => void acts.push(what),
  onTop() {},
} as unknown as Window
hearQuestions({
  windows: () => [window],
  ask: async (box: Box) => {
    boxes.push(box)
    return press(box)
  },
} as unknown as Desktop)

const answers = () => service.asked.map(({ body }) => body)
const isUp = (up: boolean) =>
  setMainWindow({ window, loading: { isUp: () => up } as never, painted: true, awaited: false })

test('a question of another process waits for a page that can show it, and a runner’s is no page’s to answer', async () => {
  const told: object[] = []
  questionForPage.on(question => void told.push(question))
  const starting = { shown: false, error: 'the app is still starting: ask again in a moment' }
  // No main window has been set yet; for the second question there is one, but its page is not up.
  // Both get the same answer.
  uiAsked.tell('1', { open: 'x' })
  isUp(false)
  uiAsked.tell('2', { open: 'x' })
  await expect.poll(answers).toEqual([
    { id: '1', ...starting },
    { id: '2', ...starting },
  ])
  isUp(true)
  uiAsked.tell('3', { confirm: 'delete', what: 'x' })
  await expect.poll(() => told).toEqual([{ id: '3', ask: { confirm: 'delete', what: 'x' } }])
  expect(acts).toContain('focus')

  // The place ends in a character that turns the direction of text, and the box must show the name
  // without it.
  uiAsked.tell('4', { confirm: 'runner-on', kind: 'team', place: 'Pumps\u202e', warning: 'beware' })
  await expect.poll(answers).toContainEqual({ id: '4', shown: true, yes: false })
  expect(boxes).toMatchObject([
    { text: "Switch this computer on to run the team Pumps's actions?", buttons: ['No', 'Switch on'] },
  ])
  press = ({ buttons }) => buttons.indexOf('Switch on')
  uiAsked.tell('5', { confirm: 'runner-on' })
  await expect.poll(answers).toContainEqual({ id: '5', shown: true, yes: true })
  press = () => {
    throw new Error('no display')
  }
  uiAsked.tell('6', { confirm: 'runner-on' })
  await expect.poll(answers).toContainEqual({ id: '6', shown: false, error: 'the dialog could not be shown' })
  // Still only question 3: none about the runner reached the page.
  expect(told).toHaveLength(1)
})

test('a second question about a runner waits for the answer to the first', async () => {
  // The first test left its boxes here, and the lengths below count from none.
  boxes.length = 0
  let answer = (_: number) => {}
  press = () => new Promise(resolve => (answer = resolve))
  for (const id of ['7', '8']) uiAsked.tell(id, { confirm: 'runner-on', place: id })
  await expect.poll(() => boxes).toHaveLength(1)
  answer(1)
  await expect.poll(answers).toContainEqual({ id: '7', shown: true, yes: true })
  // Once the second box is there, `answer` belongs to it; called earlier, it would still be the
  // first one's and change nothing.
  await expect.poll(() => boxes).toHaveLength(2)
  answer(0)
  await expect.poll(answers).toContainEqual({ id: '8', shown: true, yes: false })
})

test('new actions are sent only once the person before the window says so', async () => {
  const [agrees] = vi.mocked(setActionsConsent).mock.lastCall!
  const send = () => agrees!({ text: 'Send new actions?', detail: 'build.yml', yes: 'Send' }, '/plans')
  press = box => box.cancel
  expect(await send()).toBe(false)
  press = ({ buttons }) => buttons.indexOf('Send')
  expect(await send()).toBe(true)
})
