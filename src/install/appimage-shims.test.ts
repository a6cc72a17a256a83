/*
 * Tests the small scripts that stay in the data folder while an AppImage is mounted elsewhere at
 * each launch. Temporary folders stand for the mounts and an empty file for the image, so no real
 * AppImage is needed.
 */
import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdirSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { stableRun, writeShims } from './appimage-shims.ts'

test('a shim runs the script found beside the runtime that runs it, wherever that is mounted', () => {
  const dataDir = tempFolder()
  const mounts = ['first', 'second'].map(name => {
    const folder = join(tempFolder(), name)
    mkdirSync(join(folder, 'app'), { recursive: true })
    // The runtime is copied because a link would be resolved in `process.execPath`, and the shim
    // would then look beside the original.
    copyFileSync(process.execPath, join(folder, 'node'))
    writeFileSync(join(folder, 'app', 'package.json'), '{"type":"module"}')
    writeFileSync(join(folder, 'app', 'share-cli.js'), `console.log('${name}', process.argv.slice(2).join())`)
    return folder
  })
  const written = mounts.map(folder =>
    writeShims({ dataDir, scriptDir: join(folder, 'app'), execPath: join(folder, 'node') }),
  )
  const shim = join(dataDir, 'bin', 'appimage', 'share-cli.js')
  // Both mounts have the script at `app/share-cli.js` relative to the runtime, so one shim serves
  // both.
  expect(written).toEqual([{ 'share-cli.js': shim }, { 'share-cli.js': shim }])
  for (const [at, name] of ['first', 'second'].entries())
    expect(execFileSync(join(mounts[at]!, 'node'), [shim, 'a', 'b'], { encoding: 'utf8' })).toBe(`${name} a,b\n`)
})

test('a shim that is right is left alone', () => {
  const dataDir = tempFolder()
  const places = { dataDir, scriptDir: dataDir, execPath: join(dataDir, 'app') }
  writeFileSync(join(dataDir, 'cli-mcp.js'), '')
  const shim = writeShims(places)['cli-mcp.js']!
  // `utimesSync` takes seconds and `mtimeMs` gives milliseconds: 1,000 becomes 1,000,000. A second
  // writing would set the present time instead.
  utimesSync(shim, 1000, 1000)
  writeShims(places)
  expect(statSync(shim).mtimeMs).toBe(1_000_000)
})

test('only a running AppImage with a shim for the script has a stable pair', () => {
  const dataDir = tempFolder()
  const image = join(dataDir, 'Velloran.AppImage')
  writeFileSync(image, '')
  writeFileSync(join(dataDir, 'share-cli.js'), '')
  writeShims({ dataDir, scriptDir: dataDir, execPath: image })
  const run = (script: string, APPIMAGE: string, platform: NodeJS.Platform = 'linux') =>
    stableRun(script, { env: { APPIMAGE }, platform, dataDir })

  // Only the script's file name is looked up, so the mount path need not exist.
  expect(run('/tmp/.mount_x/share-cli.js', image)?.execPath).toBe(image)
  // `cli-auth.js` wasn't there when the shims were written, so it has none.
  expect(run('/tmp/.mount_x/cli-auth.js', image)).toBeUndefined()
  // A folder is no image file, and the next path fails because it is relative.
  expect(run('share-cli.js', dataDir)).toBeUndefined()
  expect(run('share-cli.js', 'Velloran.AppImage')).toBeUndefined()
  expect(run('share-cli.js', image, 'darwin')).toBeUndefined()
})
