// The film's window in Windows itself, or in Wine.
import koffi from 'koffi'
import { expect, test } from 'vitest'
import { filmWindows } from './film-window.ts'
import { windowsCalls } from './windows-calls.ts'

const POPUP_SHOWN = 0x90000000
const SET_CURSOR = 32

test.runIf(process.platform === 'win32')('a film lies over its place in the page, and its holes show the page', () => {
  const calls = windowsCalls()
  const [user32, gdi32] = [koffi.load('user32.dll'), koffi.load('gdi32.dll')]
  const rectOf = user32.func('bool __stdcall GetWindowRect(intptr_t window, _Out_ uint8_t *rect)')
  const isShown = user32.func('bool __stdcall IsWindowVisible(intptr_t window)')
  const isThere = user32.func('bool __stdcall IsWindow(intptr_t window)')
  const regionOf = user32.func('int __stdcall GetWindowRgn(intptr_t window, intptr_t region)')
  const send = user32.func(
    'intptr_t __stdcall SendMessageW(intptr_t window, uint32_t message, uintptr_t w, intptr_t l)',
  )
  const holds = gdi32.func('bool __stdcall PtInRegion(intptr_t region, int x, int y)')

  const page = calls.CreateWindowExW(0, 'STATIC', 'page', POPUP_SHOWN, 100, 100, 1000, 600, 0, 0, 0, null)
  const film = filmWindows(calls)(page)!
  // The page's client area is 1000 pixels wide and stands for 500 of the page's own, so the factor
  // is 1000 / 500 = 2.
  const factor = film.factor(500)
  expect([factor, isShown(film.handle)]).toEqual([2, false])

  const holes = [
    { x: 20, y: 30, w: 10, h: 10 },
    { x: 60, y: 60, w: 20, h: 20, r: 10 },
  ]
  // Doubled, the sides are 20, 40, 420 and 240. The page's window starts at 100, 100, so the
  // screen has 120, 140, 520 and 340.
  const place = { x: 10, y: 20, w: 200, h: 100, vw: 500, holes }
  // The second call finds the same holes and answers false.
  expect([film.place(place, factor), film.place(place, factor), isShown(film.handle)]).toEqual([true, false, true])
  const rect = Buffer.alloc(16)
  rectOf(film.handle, rect)
  expect([0, 4, 8, 12].map(side => rect.readInt32LE(side))).toEqual([120, 140, 520, 340])
  const region = calls.CreateRectRgn(0, 0, 0, 0)
  regionOf(film.handle, region)
  const shown = (x: number, y: number) => holds(region, x, y)
  // The region counts from the film's corner. The first hole spans 20 to 40 both ways and takes
  // 25, 25. The second spans 100 to 140 by 80 to 120 with a radius of 20: its rounding leaves 101,
  // 81 to the film, but its centre is cut.
  expect([shown(25, 25), shown(5, 5), shown(101, 81), shown(120, 100)]).toEqual([false, true, true, false])

  expect(send(film.handle, SET_CURSOR, film.handle, 1)).toBe(0)
  film.showHand(true)
  expect(send(film.handle, SET_CURSOR, film.handle, 1)).toBe(1)

  film.rest()
  // GetWindowRgn answers 0 for a window that has no region.
  expect([isShown(film.handle), regionOf(film.handle, region)]).toEqual([false, 0])
  film.destroy()
  expect(isThere(film.handle)).toBe(false)
  calls.DestroyWindow(page)
})
