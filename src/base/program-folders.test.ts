import { expect, test } from 'vitest'
import { xdgFolder } from './program-folders.ts'

test.each([
  ['/data/ann', '/data/ann'],
  // So it stands where nothing puts the variable in.
  ['$HOME/.local/share', '/home/ann/.local/share'],
  ['', '/home/ann/.local/share'],
])("with XDG_DATA_HOME=%s people's data lie in %s", (said, folder) => {
  expect(xdgFolder('DATA', { XDG_DATA_HOME: said }, '/home/ann')).toBe(folder)
})
