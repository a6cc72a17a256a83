import { type Signal, signal } from '@preact/signals'
import type { ComponentChildren } from 'preact'
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import { focusSoon } from '../focus.ts'

type Given<T> = {
  label: string
  items: readonly T[]
  /** How high each one is. */
  height: number
  /** Draws one, as an `li` with a key. */
  children(item: T, place: number): ComponentChildren
  /** For tiles: how narrow one may be, and how far they stand apart. */
  least?: number
  gap?: number
  /** The one to keep in sight. */
  shown?: number
  class?: string
  /** Whoever comes back to the list of this name finds it where they left it. */
  kept?: string | undefined
}

const tops = new Map<string, number>()

const PAIRED = 240

/** A list or a field of tiles. Only those in sight are in the document, so that it may have any length. */
export function Rows<T>({
  label,
  items,
  height,
  children,
  least,
  gap = 0,
  shown = -1,
  class: name = '',
  kept,
}: Given<T>) {
  const box = useRef<HTMLDivElement>(null)
  const [{ top, high, wide }, setSight] = useState({ top: 0, high: 900, wide: 900 })
  // Small tiles stand in pairs on the narrowest windows, too.
  const narrowest = least && least < PAIRED ? Math.min(least, (wide - gap) / 2) : (least ?? wide)
  const columns = Math.max(1, Math.floor((wide + gap) / (narrowest + gap)))
  const step = height + gap
  const lines = Math.ceil(items.length / columns)
  const first = Math.max(0, Math.min(Math.floor(top / step) - 2, lines - 1))
  const last = Math.ceil((top + high) / step) + 2

  useLayoutEffect(() => {
    const { current } = box
    if (!current) return
    const look = () => {
      const list = current.firstElementChild!
      const line = Math.floor(current.scrollTop / step) * step
      if (kept && list.childElementCount > 0) tops.set(kept, current.scrollTop)
      setSight(before => {
        const now = { top: line, high: current.clientHeight, wide: list.clientWidth }
        return now.top === before.top && now.high === before.high && now.wide === before.wide ? before : now
      })
    }
    const sizes = new ResizeObserver(look)
    if (kept) current.scrollTop = tops.get(kept) ?? 0
    sizes.observe(current)
    current.addEventListener('scroll', look, { passive: true })
    look()
    return () => {
      sizes.disconnect()
      current.removeEventListener('scroll', look)
    }
  }, [step, columns, kept])

  const leave = () => void (pointedAt.value = undefined)
  // A list that goes is not left.
  useEffect(() => leave, [])

  useLayoutEffect(() => {
    const { current } = box
    if (!current || shown < 0) return
    const at = Math.floor(shown / columns) * step
    if (at < current.scrollTop) current.scrollTop = at
    else if (at + height > current.scrollTop + current.clientHeight)
      current.scrollTop = at + height - current.clientHeight
    // Whoever goes through the list by keys goes on from the chosen one.
    if (current.contains(document.activeElement)) {
      focusSoon(() => current.querySelector('[aria-current] button, button[aria-current]'))
    }
  }, [shown, columns, step, height])

  const style = {
    height: `${Math.max(0, lines * step - gap)}px`,
    paddingTop: `${first * step}px`,
    ...(least !== undefined && {
      gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
      gridAutoRows: `${height}px`,
      gap: `${gap}px`,
    }),
  }
  return (
    <div class={`scroll ${name}`} ref={box} onPointerEnter={() => (pointedAt.value = label)} onPointerLeave={leave}>
      <ul class={least === undefined ? '' : 'tiles'} aria-label={label} style={style}>
        {items.slice(first * columns, last * columns).map((item, index) => children(item, first * columns + index))}
      </ul>
    </div>
  )
}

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

/** Narrows the list below it to the names that hold some words. */
export function Filter({ words }: { words: Signal<string> }) {
  return (
    <input
      type="search"
      placeholder="Filter"
      aria-label="Filter"
      value={words.value}
      onInput={event => (words.value = event.currentTarget.value)}
      // Escape empties the field first, and only then leads out.
      onKeyDown={event => event.key === 'Escape' && words.value !== '' && event.stopPropagation()}
    />
  )
}
