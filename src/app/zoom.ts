import { eventList } from '../base/event-list.ts'
import type { Page } from '../desktop/desktop.ts'
import { appSettings, changeSettings, DEFAULT_SETTINGS } from './settings.ts'

const MIN_ZOOM = 0.5
const MAX_ZOOM = 2
export const ZOOM_STEP = 0.05
export const DEFAULT_ZOOM = DEFAULT_SETTINGS.zoomFactor

/** The page is told how large it is drawn. */
export const zoomChanged = eventList<[factor: number]>()

type Zoomed = Pick<Page, 'zoom'>

/** Draws the page as large as the person chose last; each document that it loads begins anew. */
export function showZoom(page: Zoomed): void {
  page.zoom = clampZoom(appSettings().zoomFactor)
  zoomChanged.tell(page.zoom)
}

/** Draws the page larger or smaller from now on. */
export function applyZoom(page: Zoomed | undefined, factor: unknown): void {
  if (!page) return
  const zoomFactor = clampZoom(factor)
  page.zoom = zoomFactor
  try {
    changeSettings({ zoomFactor })
  } catch {}
  zoomChanged.tell(zoomFactor)
}

export function clampZoom(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return DEFAULT_ZOOM
  return Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, Math.round(value * 100) / 100))
}
