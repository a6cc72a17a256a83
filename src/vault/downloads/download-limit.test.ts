/*
 * Runs the download checks against sizes in GiB: a known size is weighed against free disk and the
 * kept limit, an unknown one against a floor of free space. The limit goes through the engine
 * settings, so what one call sets decides the verdicts after it.
 */
import { writeFileSync } from 'node:fs'
import { beforeEach, expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { engineSettingsPath, readEngineSettings } from '../../install/engine-settings.ts'
import { downloadLimitGet, downloadLimitSet, downloadVerdict, unknownSizeVerdict } from './download-limit.ts'

const GIB = 1024 ** 3

beforeEach(() => become(newPerson('Ann')))

test.each([
  [120, 200, false, 'over_limit'],
  [120, 200, true, null],
  [120, 100, true, 'no_room'],
  [99, null, false, null],
])('%i GiB with %s GiB free, agreed %s: %s', (size, free, yes, code) => {
  const verdict = downloadVerdict(size * GIB, free === null ? null : free * GIB, yes)
  expect(verdict.go ? null : verdict.code).toBe(code)
})

// Zero is a real limit: 0 bytes still pass and 1 byte needs agreement. A kept null means off,
// unlike a missing setting, which gives the default.
test('the limit is kept beside the other settings, can be nothing at all, or off', () => {
  expect(downloadLimitGet()).toEqual({ limit: 100 * GIB, isDefault: true })
  writeFileSync(engineSettingsPath(), '{"other": 1}')
  expect(downloadLimitSet(0)).toEqual({ ok: true, limit: 0 })
  expect([downloadVerdict(0, null).go, downloadVerdict(1, null).go, downloadVerdict(1, null, true).go]).toEqual([
    true,
    false,
    true,
  ])
  expect(downloadLimitSet(-1)).toMatchObject({ ok: false, error: 'a download limit is a size, or off' })
  downloadLimitSet(null)
  expect(downloadLimitGet()).toEqual({ limit: null, isDefault: false })
  expect(readEngineSettings()).toEqual({ other: 1, downloadLimit: null })
})

// The floor is 5% of the disk but at least 2 GiB: 200 GiB of 4000, 2 of 20.
test.each([
  [150, 4000, false],
  [250, 4000, true],
  [1.9, 20, false],
  [2, 20, true],
  [null, 20, true],
])('an unknown size with %s GiB free of %i: %s', (free, disk, go) => {
  expect(unknownSizeVerdict(free === null ? null : free * GIB, disk * GIB).go).toBe(go)
})
