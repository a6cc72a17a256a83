/*
 * Runs a child program whose output goes to an overlong service log, and checks that the old
 * content is set aside while later lines continue in the emptied log.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, statSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { compileModule } from '../../../test/support/module-process.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { openServiceLog } from './service-log.ts'

test('a service that runs for long begins its log anew, and its output goes on there', async () => {
  const program = compileModule(`
    import { writeServiceLine } from './src/vault/service/service-log.ts'
    writeServiceLine('one')
    console.error('two')
    writeServiceLine('three')
  `)
  const folder = tempFolder('log')
  const { path, file } = openServiceLog(folder)
  const long = 21 * 1024 * 1024
  // This lengthens the empty log to 22,020,096 bytes without writing that much text.
  truncateSync(path, long)
  const env = { ...process.env, VELLORAN_USER_DATA: folder }
  await once(spawn(process.execPath, [program], { env, stdio: ['ignore', file, file] }), 'close')
  // The child's output stays bound to the file opened above, so `two` can appear at this path only
  // if that same file was emptied, not renamed.
  expect(readFileSync(path, 'utf8')).toMatch(/^\S+Z one\ntwo\n\S+Z three\n$/)
  expect(statSync(join(folder, 'engine-service-before.log')).size).toBe(long)
})
