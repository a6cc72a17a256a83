import { expect, test } from 'vitest'
import { nameOf } from './paths.ts'

test.each([
  ['docs/plan.txt', 'plan.txt'],
  ['C:\\docs\\', 'docs'],
  ['a\nb/plan.txt', 'plan.txt'],
  ['docs/invoice\u202efdp.exe', 'invoicefdp.exe'],
])('%j is shown as %s', (path, name) => expect(nameOf(path)).toBe(name))
