import { signal } from '@preact/signals'
import { useRef } from 'preact/hooks'

/** The list that somebody points at, by its name. */
export const pointedAt = signal<string | undefined>()

/**
 * Sorts nothing in under the mouse: while somebody points at the list, what is new comes last. `round` is another one once
 * that can take its place.
 */
export function useSteady<T>(list: string, keyOf: (item: T) => string) {
  const kept = useRef({ places: new Map<string, number>(), isLate: false, round: 0 }).current
  const isThere = pointedAt.value === list
  if (!isThere && kept.isLate) {
    kept.isLate = false
    kept.round++
  }
  const inPlace = (items: T[]): T[] => {
    const { places } = kept
    kept.isLate ||= isThere && items.some(item => !places.has(keyOf(item)))
    const placeOf = (item: T) => places.get(keyOf(item)) ?? places.size
    const shown = isThere ? [...items].sort((a, b) => placeOf(a) - placeOf(b)) : items
    kept.places = new Map(shown.map((item, at) => [keyOf(item), at]))
    return shown
  }
  return { inPlace, round: kept.round }
}
