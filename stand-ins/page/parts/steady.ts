import { signal } from '@preact/signals'
import { useRef } from 'preact/hooks'

/** The list that somebody points at, by its name. */
export const pointedAt = signal<string | undefined>()

/** Sorts nothing in under the mouse: while somebody points at the list, what is new comes last. */
export function useSteady<T>(list: string, keyOf: (item: T) => string): (items: T[]) => T[] {
  const places = useRef(new Map<string, number>())
  return items => {
    const { current: known } = places
    const placeOf = (item: T) => known.get(keyOf(item)) ?? known.size
    const shown = pointedAt.value === list ? [...items].sort((a, b) => placeOf(a) - placeOf(b)) : items
    places.current = new Map(shown.map((item, at) => [keyOf(item), at]))
    return shown
  }
}
