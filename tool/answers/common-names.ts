import { isHash } from '../../src/base/ids.ts'

/** What the vault's records call a save's number and id, each in its own way. */
const NUMBER = ['version', 'revisionNumber']
const ID = ['revision', 'sig']

/**
 * A record for scripts, in which every save has its `number` and its `signature`, beside the names that the vault's own
 * records give them.
 */
export function withCommonNames(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withCommonNames)
  if (value === null || typeof value !== 'object') return value
  const record = Object.fromEntries(Object.entries(value).map(([name, member]) => [name, withCommonNames(member)]))
  const id = ID.map(name => record[name]).find(isHash)
  if (id !== undefined) record.signature ??= id
  const number = NUMBER.map(name => record[name]).find(member => typeof member === 'number')
  if (number !== undefined && isHash(record.signature)) record.number ??= number
  return record
}
