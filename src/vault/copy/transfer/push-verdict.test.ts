import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { projectsPath } from '../../engine/vault-paths.ts'
import { projectsNow } from '../../projects/projects-file.ts'
import { onPushVerdict, type PushVerdict, resetForTests } from '../../projects/push-records.ts'
import { noteVerdictRing } from './push-verdict.ts'

const SAVE = '0123456789ab'.padEnd(64, 'c')
const ROOT = '/home/ann/plans'

become(newPerson('Ann'))

beforeEach(() => {
  resetForTests()
  mkdirSync(dirname(projectsPath()), { recursive: true })
  const record = { path: ROOT, name: 'plans', addedAt: 1, pendingVerdict: { save: SAVE, at: 1 } }
  writeFileSync(projectsPath(), JSON.stringify({ version: 8, projects: [record] }))
})

test('a verdict is heard once, however often it is rung, and again when it names more files', () => {
  const heard: PushVerdict[] = []
  onPushVerdict((_, verdict) => heard.push(verdict))
  const ring = (message: Record<string, unknown>) => noteVerdictRing(ROOT, message)
  ring({ kind: 'head', saves: [SAVE.slice(0, 11)] })
  ring({ kind: 'superposed', save: 'f'.repeat(64), paths: ['x'] })
  expect(heard).toEqual([])
  ring({ kind: 'head', superposed: [SAVE.slice(0, 12).toUpperCase()] })
  ring({ kind: 'superposed', save: SAVE, paths: ['a.txt'] })
  ring({ kind: 'superposed', save: SAVE, paths: ['a.txt'] })
  ring({ kind: 'head', superposed: [SAVE] })
  expect(heard.map(({ verdict, paths }) => [verdict, paths])).toEqual([
    ['superposed', []],
    ['superposed', ['a.txt']],
  ])
  expect(projectsNow().projects[0]).toMatchObject({ lastVerdict: { save: SAVE, paths: ['a.txt'], cliTold: false } })
  expect(projectsNow().projects[0]!.pendingVerdict).toBeUndefined()
})
