import { chmodSync } from 'node:fs'
import { createRequire } from 'node:module'
import { createConnection } from 'node:net'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { expect, vi } from 'vitest'
import { HOUSE, type Person } from './person.ts'

/** Puts a program into a folder that stands for Electron's own. */
export function electronIn(folder: string, name = 'electron'): string {
  const program = join(folder, name)
  buildSync({
    entryPoints: [join(HOUSE, 'test/support/imitated-electron.ts')],
    outfile: program,
    bundle: true,
    format: 'cjs',
    platform: 'node',
    banner: { js: '#!/usr/bin/env node' },
    define: { 'import.meta.url': '__filename', KOFFI: JSON.stringify(createRequire(import.meta.url).resolve('koffi')) },
  })
  chmodSync(program, 0o755)
  return program
}

/** Runs an expression where `windows`, `tray`, `app`, `ipcMain`, `session` and `switches` are the program's own. */
export function inElectron(person: Person, expression: string): Promise<unknown> {
  const ask = () =>
    new Promise((resolve, reject) => {
      let answer = ''
      const socket = createConnection(join(person.userData, 'person.sock'), () => socket.write(expression))
      socket.on('data', text => (answer += text))
      // Whoever ends the program gets no answer.
      socket.on('error', reject).on('close', () => resolve(answer && JSON.parse(answer)))
    })
  return vi.waitFor(ask, 30_000)
}

/** Waits until the page of the main window answers an expression with this. */
export const pageAnswers = (person: Person, expression: string, answer: unknown): Promise<void> =>
  expect
    .poll(() => inElectron(person, `[...windows][0].webContents.executeJavaScript(${JSON.stringify(expression)})`))
    .toEqual(answer)
