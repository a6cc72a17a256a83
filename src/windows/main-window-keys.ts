/*
 * Builds the table of key rules through which the main window reloads, zooms, hides and opens its
 * developer tools. The window comes as a function and is asked for at each key press, so the rules
 * also suit a window made later.
 */
import { applyZoom, DEFAULT_ZOOM, ZOOM_STEP } from '../app/zoom.ts'
import type { KeyRule, Window } from '../desktop/desktop.ts'

/** The keys of the main window that its page never sees. The first that fits acts. */
export function mainWindowKeys(window: () => Window): KeyRule[] {
  const reload = (fresh: boolean) => () => window().page.reload(fresh)
  const zoomTo = (factor: number) => applyZoom(window().page, factor)
  // Steps start from the page's zoom at the time of the press, so repeated presses add up.
  const zoomBy = (step: number) => () => zoomTo(window().page.zoom + step)
  const tools = () => {
    window().page.toolsOpen = !window().page.toolsOpen
  }
  // Order matters: Ctrl+Shift+R stands before Ctrl+R.
  return [
    { key: 'f5', act: reload(true) },
    { key: 'f12', act: tools },
    { key: 'i', ctrl: true, shift: true, act: tools },
    { key: 'w', ctrl: true, act: () => window().act('hide') },
    { key: '=', ctrl: true, act: zoomBy(ZOOM_STEP) },
    { key: '+', ctrl: true, act: zoomBy(ZOOM_STEP) },
    { key: '-', ctrl: true, act: zoomBy(-ZOOM_STEP) },
    { key: '0', ctrl: true, act: () => zoomTo(DEFAULT_ZOOM) },
    { key: 'r', ctrl: true, shift: true, act: reload(true) },
    { key: 'r', ctrl: true, act: reload(false) },
  ]
}
