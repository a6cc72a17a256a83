import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { viewRulesFor } from '../rules/view-lines.ts'

/** What a new copy is to hold, as the engine is told; a file written for it is removed by `done`. */
export type CloneView = { ok: true; args: string[]; done: () => void } | { ok: false; error: string }

/** A view that keeps only these folders and files; of none, a copy that holds no file at all. */
export function keepingView(entries: { path: string; dir?: boolean }[]): CloneView {
  const text = viewRulesFor(entries)
  for (let at = Date.now(); ; at++) {
    const file = join(tmpdir(), `vello-view-${at.toString(36)}.txt`)
    try {
      writeFileSync(file, text, { flag: 'wx', mode: 0o600 })
      return { ok: true, args: ['--view', file], done: () => rmSync(file, { force: true }) }
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      if (code !== 'EEXIST') return { ok: false, error: `could not write the view rules: ${message}` }
    }
  }
}

/** The rules of a person's own view file. */
export function givenView(file: string): CloneView {
  const path = resolve(file)
  return existsSync(path)
    ? { ok: true, args: ['--view', path], done: () => {} }
    : { ok: false, error: `no view file at ${path}` }
}

export const WHOLE_VIEW: CloneView & { ok: true } = { ok: true, args: [], done: () => {} }
