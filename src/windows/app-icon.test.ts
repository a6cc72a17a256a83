import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { Picture } from '../desktop/picture.ts'
import { appIcon } from './app-icon.ts'

test('the icon of the install is scaled to what was asked', () => {
  const folder = tempFolder('icon')
  mkdirSync(join(folder, 'assets'))
  writeFileSync(join(folder, 'assets', 'icon.png'), new Picture(8, 8, new Uint8Array(256).fill(255)).png())
  expect(appIcon(folder, 32)).toMatchObject({ width: 32, height: 32 })
})

test('an install without its icon gets the drawn one, as a PNG picture too', () => {
  const icon = Picture.read(appIcon(tempFolder('icon'), 32).png())!
  const at = (x: number, y: number) => [...icon.rgba.subarray((y * 128 + x) * 4, (y * 128 + x) * 4 + 4)]
  expect([icon.width, icon.height]).toEqual([128, 128])
  expect(at(0, 0)[3]).toBe(0)
  expect(at(0, 64)[3]).toBe(255)
  expect(at(1, 27)[3]).toBe(250)
  expect(at(24, 24)).toEqual([12, 159, 227, 255])
  expect(at(23, 23)).toEqual([180, 223, 243, 255])
  expect(at(40, 40)).toEqual([250, 250, 250, 255])
  expect(at(80, 80)).toEqual([81, 179, 226, 255])
  expect(icon.rgba.filter((value, i) => i % 4 === 3 && value === 0)).toHaveLength(796)
})
