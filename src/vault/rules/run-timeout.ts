import { isScalar } from 'yaml'
import type { Value, YamlValues } from './yaml-values.ts'

/** Of a whole run, in minutes, where its action names none. */
const ACTION_TIMEOUT_DEFAULT = 60
const ACTION_TIMEOUT_MAX = 360

/** How many minutes a run of an action may take. */
export function timeoutOf({ timeout = ACTION_TIMEOUT_DEFAULT }: { timeout?: number }): number {
  return timeout
}

/** Reads the value of `timeout`. */
export function readTimeout(values: YamlValues, given: Value | undefined): number {
  if (!given) return ACTION_TIMEOUT_DEFAULT
  const value = isScalar(given.node) && typeof given.node.value !== 'boolean' ? Number(given.node.value) : Number.NaN
  if (Number.isInteger(value) && value >= 1 && value <= ACTION_TIMEOUT_MAX) return value
  const said = `timeout is whole minutes, 1 to ${ACTION_TIMEOUT_MAX} (left out: ${ACTION_TIMEOUT_DEFAULT})`
  values.problem(given.at, said)
  return ACTION_TIMEOUT_DEFAULT
}
