import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { HOUSE, newPerson } from '../../test/support/person.ts'
import { loadKoffi } from '../hdr-capture/com.ts'
import { readAdvancedShortcutStatus, writeAdvancedShortcuts } from './command-shortcuts.ts'
import { keyCode } from './hold-keys.ts'

test.each([
  [['Ctrl', 'Shift', 'Space'], { with: 6, key: 32 }],
  [['Alt', 'k'], { with: 1, key: 75 }],
  [['F12'], { with: 0, key: 0x7b }],
  [['Shift', 'K'], undefined],
  [['Ctrl', 'A', 'B'], undefined],
  [['Ctrl'], undefined],
])('the keys %j are to Windows %j', (keys, code) => expect(keyCode(keys)).toEqual(code))

test.skipIf(process.platform !== 'win32')(
  'the agent runs the commands of its list, also of a changed one',
  async () => {
    const ann = newPerson('Ann')
    const folder = join(ann.env.APPDATA!, 'velloran')
    mkdirSync(folder, { recursive: true })
    const made = (name: string) => join(ann.home, name)
    const shortcut = (id: string, key: string) => ({
      id,
      keys: ['Ctrl', 'Alt', key],
      command: `echo x> "${made(id)}"`,
      showTerminal: false,
    })
    writeAdvancedShortcuts(folder, [shortcut('first', 'J'), { ...shortcut('off', 'L'), enabled: false }])
    const start = () =>
      spawn(process.execPath, [join(HOUSE, 'dist/hotkeys/program/hotkeys-agent.js')], {
        env: { ...process.env, ...ann.env },
      })
    const agent = start()
    onTestFinished(() => void agent.kill())
    const status = () => readAdvancedShortcutStatus(folder)
    await expect.poll(status, { timeout: 20_000 }).toEqual({ 'adv:first': true, 'adv:off': false })
    press(0x11, 0x12, 0x4a)
    await expect.poll(() => existsSync(made('first')), { timeout: 20_000 }).toBe(true)
    writeAdvancedShortcuts(folder, [shortcut('second', 'K')])
    await expect.poll(status, { timeout: 20_000 }).toEqual({ 'adv:second': true })
    press(0x11, 0x12, 0x4b)
    await expect.poll(() => existsSync(made('second')), { timeout: 20_000 }).toBe(true)
    // A second one leaves the keys to the first.
    expect(await once(start(), 'exit')).toEqual([0, null])
  },
)

/** Presses these keys together, as a keyboard does. */
function press(...keys: number[]): void {
  const say = loadKoffi()
    .load('user32.dll')
    .func('void __stdcall keybd_event(uint8_t key, uint8_t scan, uint32_t flags, uintptr_t more)')
  for (const key of keys) say(key, 0, 0, 0)
  for (const key of keys.toReversed()) say(key, 0, 2, 0)
}
