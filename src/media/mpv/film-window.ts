import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { FilmRect } from '../../channels/player.ts'
import { velloranPaths } from '../../install/base-data-folder.ts'
import type { Handle, PointerRule, WindowsCalls } from './windows-calls.ts'

const CHILD_BEHIND_SIBLINGS = 0x44000000
const FIRST_CHILD = 5
const SHOWN = 0x50
const HIDDEN = 0x97
const WITHOUT = 4
const SET_CURSOR = 32
const HAND = 32649

/** The window inside the page's window that a film is drawn into. */
export type FilmWindow = {
  readonly handle: Handle
  /** How many pixels of the screen one of the page's is, or 0. */
  factor(pageWidth: number): number
  /** Puts the film over its place in the page; answers whether its holes changed. */
  place(rect: FilmRect, factor: number): boolean
  hide(): void
  /** Hides it until another film, without the holes of this one. */
  rest(): void
  /** mpv's own window, inside this one, takes the mouse and the keys only when it is told to. */
  wake(): void
  showHand(yes: boolean): void
  destroy(): void
}

/** Opens windows for films; all of them share one rule for the pointer. */
export function filmWindows(calls: WindowsCalls): (parent: Handle) => FilmWindow | undefined {
  const hands = new Set<Handle>()
  const pointerRule: PointerRule = (window, message, w, l) => {
    if (message !== SET_CURSOR || !hands.has(window)) return calls.DefSubclassProc(window, message, w, l)
    calls.SetCursor(calls.LoadCursorW(0, HAND))
    return 1
  }
  const rule = calls.asRule(pointerRule)

  return parent => {
    const [width, height] = clientSize(calls, parent)
    const size = [Math.max(64, width), Math.max(64, height)]
    const handle = calls.CreateWindowExW(0, 'STATIC', null, CHILD_BEHIND_SIBLINGS, 0, 0, ...size, parent, 0, 0, null)
    if (!handle) return undefined
    calls.SetWindowSubclass(handle, rule, 1, 0)
    let cut = ''
    return {
      handle,
      factor: pageWidth => (pageWidth > 0 ? clientSize(calls, parent)[0] / pageWidth : 0),
      place(rect, factor) {
        const box = boxOf(rect, factor)
        calls.SetWindowPos(handle, 0, box.left, box.top, box.width, box.height, SHOWN)
        const holes = rect.holes.map(hole => holeIn(box, hole, factor))
        const key = holes.length > 0 ? JSON.stringify([box.width, box.height, holes]) : ''
        if (key === cut) return false
        cut = key
        cutHoles(calls, handle, box, holes)
        return true
      },
      hide: () => void calls.SetWindowPos(handle, 0, 0, 0, 0, 0, HIDDEN),
      rest() {
        calls.SetWindowPos(handle, 0, 0, 0, 0, 0, HIDDEN)
        calls.SetWindowRgn(handle, 0, false)
        cut = ''
      },
      wake() {
        const inner = calls.GetWindow(handle, FIRST_CHILD)
        if (inner) calls.EnableWindow(inner, true)
      },
      showHand: yes => void (yes ? hands.add(handle) : hands.delete(handle)),
      destroy() {
        hands.delete(handle)
        calls.RemoveWindowSubclass(handle, rule, 1)
        calls.DestroyWindow(handle)
      },
    }
  }
}

function clientSize(calls: WindowsCalls, window: Handle): [width: number, height: number] {
  const rect = Buffer.alloc(16)
  calls.GetClientRect(window, rect)
  return [rect.readInt32LE(8) - rect.readInt32LE(0), rect.readInt32LE(12) - rect.readInt32LE(4)]
}

type Box = { left: number; top: number; width: number; height: number }
type Hole = [left: number, top: number, right: number, bottom: number, radius: number]

/** Each side is rounded by itself, so that neighbours in the page stay neighbours on the screen. */
function boxOf({ x, y, w, h }: FilmRect, factor: number): Box {
  const [left, top, right, bottom] = [x, y, x + w, y + h].map(side => Math.round(side * factor)) as [
    number,
    number,
    number,
    number,
  ]
  return { left, top, width: right - left, height: bottom - top }
}

function holeIn({ left, top }: Box, { x, y, w, h, r = 0 }: FilmRect['holes'][number], factor: number): Hole {
  return [
    Math.floor(x * factor) - left,
    Math.floor(y * factor) - top,
    Math.ceil((x + w) * factor) - left,
    Math.ceil((y + h) * factor) - top,
    Math.round(Math.max(0, r) * factor),
  ]
}

function cutHoles(calls: WindowsCalls, window: Handle, { width, height }: Box, holes: Hole[]): void {
  if (holes.length === 0) return void calls.SetWindowRgn(window, 0, true)
  const region = calls.CreateRectRgn(0, 0, width, height)
  for (const [left, top, right, bottom, radius] of holes) {
    const hole =
      radius > 0
        ? calls.CreateRoundRectRgn(left, top, right + 1, bottom + 1, 2 * radius, 2 * radius)
        : calls.CreateRectRgn(left, top, right, bottom)
    calls.CombineRgn(region, region, hole, WITHOUT)
    calls.DeleteObject(hole)
  }
  // Windows keeps a region that it took.
  if (!calls.SetWindowRgn(window, region, true)) calls.DeleteObject(region)
}

/** Beside mpv's own keys. In the film's own window, too, only the page's buttons end it. */
const KEYS = `q ignore
Q ignore
ctrl+w ignore
CLOSE_WIN ignore
POWER ignore
STOP ignore
f cycle fullscreen
`

/** Writes the file by which mpv knows what keys do; answers its path. */
export function writeFilmKeys(): string {
  const file = join(velloranPaths().dataDir, 'mpv-input.conf')
  writeFileSync(file, KEYS)
  return file
}
