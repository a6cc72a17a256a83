/*
 * Checks what is kept about a project's pushes: the last outcome, since when saves wait, and
 * verdicts not yet shown. Two tests hand plain records to pure functions, while the others name
 * the project '/a', stored anew before each test in a projects file under a temporary folder.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import type { PushVerdict } from './project-record.ts'
import { loadProjects, saveProjects } from './projects-file.ts'
import {
  heldForAsker,
  lastPushOf,
  markLastPush,
  markUnpushed,
  nextLastPush,
  onPushVerdict,
  takeVerdicts,
  tellPushVerdict,
} from './push-records.ts'

const verdict: PushVerdict = { save: 'a'.repeat(64), verdict: 'superposed', paths: ['x'], at: 5, cliTold: false }

beforeEach(() => {
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
  const file = loadProjects()
  file.projects.push({ path: '/a', name: 'a', addedAt: 1, lastVerdict: verdict })
  saveProjects(file)
})

test('a push that failed stays asked for by whoever asked, one that was sent does not', () => {
  const queued = { at: 1, state: 'queued', askedAs: 'ann' } as const
  expect(nextLastPush(queued, { at: 2, state: 'failed' })).toEqual({ at: 2, state: 'failed', askedAs: 'ann' })
  expect(nextLastPush(queued, { at: 2, state: 'sent' })).toEqual({ at: 2, state: 'sent' })
})

test('saves wait for the sign-in that asked for their push', () => {
  const record = {
    path: '/a',
    name: 'a',
    addedAt: 1,
    unpushedAt: 3,
    lastPush: { at: 1, state: 'queued', askedAs: 'ann' },
  } as const
  // With no identity reader the comparison is undefined against 'ann', so the push is held just as
  // it is for 'bob'.
  expect([heldForAsker(record), heldForAsker(record, () => 'bob'), heldForAsker(record, () => 'ann')]).toEqual([
    true,
    true,
    false,
  ])
  expect(heldForAsker({ ...record, unpushedAt: 0 })).toBe(false)
})

test('saves wait since the first of them', () => {
  markUnpushed('/a', 10)
  markUnpushed('/a', 20)
  markLastPush('/a', { at: 30, state: 'failed', error: 'no network' })
  // The mark at 20 changes nothing, because only a missing time is filled in.
  expect(lastPushOf('/a')).toEqual({ unsentSince: 10, lastPush: { at: 30, state: 'failed', error: 'no network' } })
  markUnpushed('/a', null)
  markLastPush('/a', null)
  expect(lastPushOf('/a')).toEqual({ unsentSince: null, lastPush: null })
})

test('a verdict is told once here and shown once by the tool, and again only when its clashes grew', () => {
  const heard = vi.fn()
  const off = onPushVerdict(heard)
  // Told keys stay in the module between tests, so telling this verdict in an earlier test would
  // leave less to hear here. The path counts are 1, 1 and 2, which makes two distinct keys.
  tellPushVerdict('/a', verdict)
  tellPushVerdict('/a/', verdict)
  tellPushVerdict('/a', { ...verdict, paths: ['x', 'y'] })
  expect(heard).toHaveBeenCalledTimes(2)
  off()
  expect([takeVerdicts(), takeVerdicts()]).toEqual([[{ project: 'a', path: '/a', verdict }], []])
})
