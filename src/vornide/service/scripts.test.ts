import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { afterEach, expect, test, vi } from 'vitest'
import type { Ended } from '../../base/run-program.ts'
import { applyScope } from './apply-scope.ts'
import { FILES_LEFT, runElevatedPowerShell } from './elevated.ts'
import { getServiceCachePath, installScript, installVornideService, serviceStateFrom } from './service-control.ts'
import { setSurroundings } from './surroundings.ts'

afterEach(() => {
  setSurroundings({})
  vi.restoreAllMocks()
})

/** The script that would run with administrator rights, and what then answers. */
function elevated(ended: Partial<Ended>, seen: (script: string) => void = () => {}) {
  vi.spyOn(console, 'log').mockReturnValue()
  setSurroundings({
    async run({ args }) {
      const encoded = /'-EncodedCommand','([^']+)'/.exec(args.at(-1)!)![1]!
      seen(Buffer.from(encoded, 'base64').toString('utf16le'))
      return { out: '', errors: '', ...ended }
    },
  })
}

test('a path can end no quotes: the program is registered as one word, whatever it is called', () => {
  const script = installScript("C:\\O'Neil’s $(calc)\\VelloranFiles.exe", 'D', getServiceCachePath())
  const line = `\\"C:\\O''Neil’’s $(calc)\\VelloranFiles.exe\\" D --pipe --service --cache \\"C:\\ProgramData\\VelloranFiles\\vornide.cache\\"`
  expect(script).toContain(`binPath= '${line}'`)
})

test.each<[Partial<Ended>, string | undefined]>([
  [{ status: 0 }, undefined],
  [{ status: 1 }, 'Most likely you declined'],
  [{ status: 1, errors: ' canceled by the user \n' }, 'canceled by the user'],
  [{ status: FILES_LEFT }, 'could not be replaced or deleted'],
  [{ failure: 'no such program' }, "Couldn't spawn PowerShell: no such program"],
])('a run that ends as %o', async (ended, error) => {
  elevated(ended)
  const run = await runElevatedPowerShell('exit 0')
  expect(run).toEqual(error ? { ok: false, error: expect.stringContaining(error) } : { ok: true })
})

test('an install that never began leaves the earlier service, and is none', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  setSurroundings({
    run: async ({ program }) =>
      program.endsWith('sc.exe') ? { status: 0, out: 'RUNNING', errors: '' } : { out: '', errors: '', failure: 'gone' },
  })
  expect(await installVornideService('C:\\VelloranFiles.exe', 'C', getServiceCachePath())).toBe(false)
})

test('a scope of any length is handed over byte by byte, and only after a yes Velloran starts again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const relaunch = vi.fn()
  const scope = `"$(x)'\n\u00fc`.repeat(32768)
  let written = ''
  elevated({ status: 0 }, script => {
    const file = /ReadAllBytes\('([^']+)'\)/.exec(script)![1]!
    written = readFileSync(file, 'utf8')
    expect(script).toContain(createHash('sha256').update(scope).digest('hex'))
  })
  expect(await applyScope(scope, relaunch)).toEqual({ ok: true })
  expect(written).toBe(scope)
  expect(readdirSync(tmpdir()).filter(name => name.startsWith('velloran-scope'))).toEqual([])
  vi.runAllTimers()
  expect(relaunch).toHaveBeenCalledTimes(1)

  elevated({ status: 1 })
  expect(await applyScope('{}', relaunch)).toMatchObject({ ok: false })
  expect(await applyScope(`${scope}!`, relaunch)).toEqual({ ok: false, error: 'Invalid scope payload' })
  vi.runAllTimers()
  expect(relaunch).toHaveBeenCalledTimes(1)
  vi.useRealTimers()
})

test.each([
  [{ status: 0, output: '' }, 'installed'],
  [{ status: 1060, output: '' }, 'absent'],
  [{ status: 36, output: 'OpenService FAILED 1060:' }, 'absent'],
  [{ status: 5, output: 'Access denied 10601' }, 'unknown'],
  [{ output: '' }, 'unknown'],
])('the service manager ending as %o means %s', (ended, state) => {
  expect(serviceStateFrom(ended)).toBe(state)
})
