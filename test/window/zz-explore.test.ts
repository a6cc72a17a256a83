// @ts-nocheck

import { execFileSync } from 'node:child_process'
import * as fs from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { openVelloran, startApplication } from '../support/application.ts'
import { member, startCloud } from '../support/cloud.ts'
import { copyFolder, writeAt } from '../support/folder-with.ts'
import { HOUSE, newPerson } from '../support/person.ts'
import { personAtWindow } from '../support/person-at-window.ts'
import { atTerminal } from '../support/quarn.ts'

// Runs the scripts put into the folder that `EXPLORE` names, until one says just `end`. Each is
// the body of an async function with the names in `context` as parameters. What must outlive a
// script goes into `w`, whose members are closed at the end.
test('explore', async () => {
  const dir = process.env.EXPLORE
  const w = {}
  const shot = async (page, name, look = 'light') =>
    fs.writeFileSync(join(dir, `${name}.png`), await page.picture(look))
  // Does not throw when the command fails, but gives text that begins with "FAILED" and the exit
  // status.
  const q = (who, ...words) => {
    try {
      return execFileSync(process.execPath, [join(HOUSE, 'bin', 'quarn'), ...words], {
        env: { ...process.env, ...who.env },
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'pipe'],
        timeout: 60000,
      })
    } catch (e) {
      return `FAILED ${e.status}: ${e.stdout}${e.stderr}`
    }
  }
  const context = {
    w,
    fs,
    join,
    wait,
    expect,
    openVelloran,
    startApplication,
    member,
    startCloud,
    copyFolder,
    writeAt,
    newPerson,
    personAtWindow,
    atTerminal,
    HOUSE,
    shot,
    q,
    execFileSync,
    dir,
  }
  // This constructor has no global name, so it is taken from an async function.
  const AsyncFunction = (async () => {}).constructor
  for (;;) {
    // Ordered by the leading number, so `2.js` runs before `10.js`.
    const next = fs
      .readdirSync(dir)
      .filter(it => it.endsWith('.js'))
      .sort((a, b) => Number.parseInt(a, 10) - Number.parseInt(b, 10))[0]
    if (!next) {
      await wait(50)
      continue
    }
    const code = fs.readFileSync(join(dir, next), 'utf8')
    // Renamed before it runs, so the next round does not pick it again.
    fs.renameSync(join(dir, next), join(dir, `${next}.done`))
    if (code.trim() === 'end') break
    let out = ''
    try {
      // Ends the waiting only; a script that is late goes on running.
      const late = wait(90_000).then(() => 'TOO LONG')
      const value = await Promise.race([
        late,
        new AsyncFunction(...Object.keys(context), code)(...Object.values(context)),
      ])
      out = typeof value === 'string' ? value : (JSON.stringify(value, null, 1) ?? '')
    } catch (error) {
      out = `THROWN ${error.stack}`
    }
    // Renamed once complete, so whoever waits for `.out` does not read half of it.
    fs.writeFileSync(join(dir, `${next}.tmp`), out)
    fs.renameSync(join(dir, `${next}.tmp`), join(dir, `${next}.out`))
  }
  for (const one of Object.values(w)) if (one?.close) await one.close().catch(() => {})
}, 7_200_000)
