/*
 * Checks that a list such as `rows` reaches the page with its named field `engineMs`, both as an
 * answer and as an argument to a page's listener. `copied` plays the border between the two
 * worlds, so packing, copying and unpacking run here in one process, with `globalThis` as the
 * page.
 */
import { afterEach, expect, test } from 'vitest'
import { publication, publishUnpacked } from './publish.ts'

const page = globalThis as unknown as { api: Record<string, (...values: unknown[]) => unknown> }
afterEach(() => Reflect.deleteProperty(globalThis, 'api'))

/** The page gets copies, as between two worlds: functions as stand-ins, and of lists the items alone. */
function copied(value: unknown): unknown {
  if (typeof value === 'function') return (...values: unknown[]) => copied(value(...values.map(copied)))
  if (value instanceof Promise) return value.then(copied)
  // Goes by index, so `engineMs` is lost here unless the list was packed before.
  if (Array.isArray(value)) return Array.from(value, copied)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, copied(member)]))
}

test('lists keep their named fields on their way to the page, as answers and as news', async () => {
  const rows = Object.assign([{ a: 1 }], { engineMs: 7 })
  const told: Array<(rows: unknown) => void> = []
  const api = {
    rows: async () => rows,
    plain: () => [1, 2],
    onRows(listener: (rows: unknown) => void) {
      told.push(listener)
      return () => told.pop()
    },
  }
  // Its text alone must do.
  const publish = new Function(`return ${publishUnpacked}`)()
  Reflect.deleteProperty(globalThis, 'api')
  // Publishing over a configurable property leaves it configurable; a newly defined one would not
  // be, and `afterEach` could not delete it.
  Object.defineProperty(globalThis, 'api', { value: undefined, configurable: true })
  publish(...(copied(publication('api', api)) as [string, unknown, string]))

  expect(await page.api.rows!()).toMatchObject({ 0: { a: 1 }, engineMs: 7, length: 1 })
  expect(page.api.plain!()).toEqual([1, 2])
  const heard: unknown[] = []
  const off = page.api.onRows!((rows: unknown) => heard.push(rows)) as () => void
  told[0]!(rows)
  expect(heard).toEqual([expect.objectContaining({ engineMs: 7 })])
  off()
  expect(told).toEqual([])
})
