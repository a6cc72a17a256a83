import { asGiven, list, type Mark, record, recordIfGiven, textIfText } from './marks.ts'
import { changes, looks, person, reply, send } from './table.ts'

/** A rectangle in the page's own pixels. */
type PageRect = { x: number; y: number; w: number; h: number }
/** Where a film shows: `vw` is the width of the page, and in the holes the page's own menus show through. */
export type FilmRect = PageRect & { vw: number; holes: (PageRect & { r?: number })[] }
/** How a film begins, and how the person likes films to look and sound. */
export type FilmOptions = {
  volume: number
  mute: boolean
  pause: boolean
  start: number
  picture: string
  sound: string
  deband: boolean
  brightness: number
  contrast: number
  saturation: number
  gamma: number
}

const MOST_HOLES = 16

const isNumber = (value: unknown): value is number => Number.isFinite(value)
const isRect = (value: Record<string, unknown>) => ['x', 'y', 'w', 'h'].every(side => isNumber(value[side]))

const filmRect: Mark<FilmRect | undefined> = sent => {
  const given = recordIfGiven(sent)
  if (!given || !isRect(given) || !isNumber(given.vw)) return undefined
  const holes = list(given.holes)
    .slice(0, MOST_HOLES)
    .map(record)
    .filter(hole => isRect(hole) && (hole.r === undefined || isNumber(hole.r)))
  return { ...(given as FilmRect), holes: holes as FilmRect['holes'] }
}

const filmOptions: Mark<FilmOptions> = sent => {
  const { volume, mute, pause, start, prefs } = record(sent)
  const liked = record(prefs)
  const word = (value: unknown, otherwise: string) =>
    typeof value === 'string' && /^[a-z\d.]{1,16}$/.test(value) ? value : otherwise
  const shift = (value: unknown) => (isNumber(value) ? Math.min(100, Math.max(-100, Math.round(value))) : 0)
  return {
    volume: isNumber(volume) ? Math.min(100, Math.max(0, volume)) : 100,
    mute: !!mute,
    pause: !!pause,
    start: isNumber(start) && start > 0 ? start : 0,
    picture: word(liked.picture, 'accurate'),
    sound: word(liked.sound, 'auto'),
    deband: liked.deband !== false,
    brightness: shift(liked.brightness),
    contrast: shift(liked.contrast),
    saturation: shift(liked.saturation),
    gamma: shift(liked.gamma),
  }
}

/** What the page can ask about the film player. */
export const playerChannels = {
  rect: send('mpv:rect', [person, asGiven, filmRect]),
  command: send('mpv:command', [person, asGiven, list]),
  close: send('mpv:close', [person, asGiven]),
  available: looks('mpv:available', []),
  open: changes('mpv:open', [person, textIfText, filmRect, filmOptions]),
  get: looks('mpv:get', [person, asGiven, asGiven]),
  onEvent: reply<[id: number, name: string, value?: unknown]>('mpv:event'),
}
