/*
 * Runs `appPages` on real files in a temporary folder and checks status, body, content type and
 * content policy. Each case gets a folder of its own.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { APP_CSP } from '../guards/web-guard.ts'
import { appPages } from './page-source.ts'

// The query is no part of the path, and `.PNG` finds its type in lower case.
// `/app/index.html/below` names nothing, so `app/index.html` answers. `%2f` is decoded only after
// the address was parsed, so its `..` reaches the folder check; `%2` can't be decoded and throws.
test.each([
  ['/app/', 200, 'page', 'text/html; charset=utf-8'],
  ['/app/projects/some/where', 200, 'page', 'text/html; charset=utf-8'],
  ['/app/index.html/below', 200, 'page', 'text/html; charset=utf-8'],
  ['/other', 200, 'other', 'text/html; charset=utf-8'],
  ['/LOOK.PNG?v=1', 200, 'png', 'image/png'],
  ['/a%20b.json', 200, '{}', 'application/json; charset=utf-8'],
  ['/LICENCE', 200, 'free', 'application/octet-stream'],
  ['/..%2fsecret.txt', 403, 'Forbidden', null],
  ['/%2', 500, 'Internal error', null],
])('%s is answered with %i %s', async (path, status, body, type) => {
  // One level above the served folder, so that `../secret.txt` exists: the 403 can't come from a
  // missing file.
  const parent = tempFolder('pages')
  const folder = join(parent, 'ui')
  for (const name of ['app', 'other']) mkdirSync(join(folder, name), { recursive: true })
  const files = { 'app/index.html': 'page', 'other/index.html': 'other', 'LOOK.PNG': 'png', 'a b.json': '{}' }
  for (const [name, text] of Object.entries({ ...files, LICENCE: 'free', '../secret.txt': 'secret' })) {
    writeFileSync(join(folder, name), text)
  }
  const answer = appPages(folder)(`app://local${path}`)
  expect([answer.status, await answer.text()]).toEqual([status, body])
  if (type) expect(answer.headers.get('content-type')).toBe(type)
  // Only HTML carries the policy; for other types and for errors the header is absent, which reads
  // as null.
  expect(answer.headers.get('content-security-policy')).toBe(type?.startsWith('text/html') ? APP_CSP : null)
})

test('a folder without its page answers that there is none', () => {
  expect(appPages(tempFolder('pages'))('app://local/app/').status).toBe(404)
})
