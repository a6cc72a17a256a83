import type { ComponentChildren } from 'preact'
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import { focusSoon } from '../focus.ts'
import { pointedAt } from './steady.ts'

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
      focusSoon(() => current.querySelector('[aria-current] button'))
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
