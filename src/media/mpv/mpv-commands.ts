/*
 * Turns a film's options into mpv's start arguments and into the commands that load a film, sifts
 * what a page may ask, and talks to mpv through its pipe. The arguments name the pipe and leave
 * mpv idle without a film; films arrive afterwards as commands, so one process can show several in
 * turn. Over the pipe, early commands wait until mpv listens, and answers find their questions by
 * number.
 */
import { connect, type Socket } from 'node:net'
import { dirname, join } from 'node:path'
import { fieldsOf } from '../../base/json-of.ts'
import { lineCutter } from '../../base/line-cutter.ts'
import { type Refused, refused } from '../../base/refused.ts'
import type { FilmOptions } from '../../channels/player.ts'

/**
 * These words name both the film's options and mpv's properties, so one list serves the start and
 * every later load.
 */
const SHIFTS = ['brightness', 'contrast', 'saturation', 'gamma'] as const
const RECEIVER = 'ac3,eac3,dts,dts-hd,truehd'
/** How sound leaves the computer; a receiver decodes it itself. */
const SOUNDS: Record<string, { argument?: string; channels: string; spdif: string }> = {
  auto: { channels: 'auto-safe', spdif: '' },
  stereo: { argument: '--audio-channels=stereo', channels: 'stereo', spdif: '' },
  '5.1': { argument: '--audio-channels=5.1', channels: '5.1', spdif: '' },
  '7.1': { argument: '--audio-channels=7.1', channels: '7.1', spdif: '' },
  receiver: { argument: `--audio-spdif=${RECEIVER}`, channels: 'auto-safe', spdif: RECEIVER },
}
/**
 * Object.hasOwn keeps inherited names such as "constructor" from passing for an entry; an unknown
 * word gets the sound of "auto".
 */
const soundOf = (word: string) => (Object.hasOwn(SOUNDS, word) && SOUNDS[word]) || SOUNDS.auto!

type Start = {
  window: number | bigint
  pipe: string
  log?: string
  controls?: string
  scale: number
  keys: string
  options: FilmOptions
}

/**
 * Order matters: without a controls script, the later --osc=yes overrides --osc=no, so the film
 * still has mpv's own buttons.
 */
export function startArguments({ window, pipe, log, controls, scale, keys, options }: Start): string[] {
  const { picture, sound, deband } = options
  const own = [`scale=${scale}`, `picture=${picture}`, `sound=${sound}`].map(option => `velloran_controls-${option}`)
  // Zero is mpv's default and needs no argument: brightness 5 with the rest at 0 adds only
  // --brightness=5.
  const shifts = SHIFTS.filter(name => options[name] !== 0).map(name => `--${name}=${options[name]}`)
  const { argument } = soundOf(sound)
  return [
    `--wid=${window}`,
    `--input-ipc-server=${pipe}`,
    '--idle=yes',
    ...(log ? [`--log-file=${log}`] : []),
    '--no-config',
    '--load-scripts=no',
    '--ytdl=no',
    '--osc=no',
    '--osd-level=0',
    '--osd-bar=no',
    '--border=no',
    ...(controls
      ? [
          `--script=${controls}`,
          `--script-opts=${own.join(',')}`,
          `--osd-fonts-dir=${join(dirname(controls), 'fonts')}`,
        ]
      : ['--osc=yes']),
    `--input-conf=${keys}`,
    '--input-vo-keyboard=yes',
    '--cursor-autohide=2500',
    '--no-window-dragging',
    '--terminal=no',
    '--force-window=yes',
    '--keep-open=always',
    '--background-color=#000000',
    '--sub-font=Segoe UI',
    '--sub-border-size=2',
    '--sub-shadow-offset=1',
    '--sub-margin-y=40',
    '--loop-file=inf',
    '--hwdec=auto-safe',
    '--vo=gpu-next',
    '--target-colorspace-hint=no',
    '--d3d11-output-csp=srgb',
    '--d3d11-output-format=rgba8',
    `--deband=${deband ? 'yes' : 'no'}`,
    ...shifts,
    ...(argument ? [argument] : []),
  ]
}

/** The commands that show a film; the last one loads it. */
export function loadCommands(source: string, options: FilmOptions, isStream: boolean): unknown[][] {
  // A reused player still holds the last film's properties, so each is set again, zeros and "auto"
  // included. They must come before loadfile, which starts the film with them. A start of 90
  // becomes "+90.00", and 0 becomes "none", which clears an earlier film's start.
  const { volume, mute, pause, start, picture, sound, deband } = options
  const { channels, spdif } = soundOf(sound)
  const set = (name: string, value: unknown) => ['set_property', name, value]
  return [
    set('aid', 'auto'),
    set('sid', 'auto'),
    set('speed', 1),
    set('volume', volume),
    set('mute', mute),
    set('pause', pause),
    set('deband', deband),
    ...SHIFTS.map(name => set(name, options[name])),
    set('audio-channels', channels),
    set('audio-spdif', spdif),
    toControls('prefs', picture, sound),
    set('start', start > 0 ? `+${start.toFixed(2)}` : 'none'),
    set('cache-secs', isStream ? 20 : 3600),
    ['loadfile', source, 'replace'],
  ]
}

/** A message to the script that draws the buttons: mpv knows a script by its file's name. */
export const toControls = (...words: string[]): string[] => ['script-message-to', 'velloran_controls', ...words]

const ALLOWED = ['set_property', 'seek', 'cycle']
const PROPS = ['pause', 'volume', 'mute', 'speed', 'sid', 'aid', 'sub-visibility', 'time-pos', 'fullscreen']

/** What becomes of a page's command: others than those of its buttons could open files or end the player. */
export function pageCommand(asked: unknown[]): unknown[] | undefined {
  // A command passes unchanged, becomes a message to the controls script, or yields undefined and
  // is dropped.
  const [word, first, second] = asked
  if (word === 'escape' && asked.length === 1) return toControls('escape')
  if (word === 'corners') {
    // Script messages carry text, so the number is turned into a string: "#1a2b3c" with 8 passes,
    // while the short form "#fff" is refused.
    const isCorner = typeof first === 'string' && /^#[\da-f]{6}$/i.test(first) && typeof second === 'number'
    return isCorner ? toControls('corners', first, String(second)) : undefined
  }
  if (!ALLOWED.includes(word as string)) return undefined
  // The second word of seek is an amount, not a property, so it isn't looked up. Setting "pause"
  // passes; setting "vo" does not.
  return word === 'seek' || PROPS.includes(first as string) ? asked : undefined
}

/** What a page may ask of a film. */
export const READABLE = [
  'track-list',
  'duration',
  'time-pos',
  'pause',
  'sid',
  'aid',
  'speed',
  'sub-visibility',
  'fullscreen',
]

const WATCHED = [
  'pause',
  'volume',
  'mute',
  'dwidth',
  'dheight',
  'fullscreen',
  'duration',
  'time-pos',
  'user-data/velloran/menu',
  'user-data/velloran/pointer',
  'user-data/velloran/prefs',
]
/** mpv makes its pipe about a tenth of a second after its start, and every try too few would be seen. */
const TRY_EVERY_MS = 20
/**
 * With 20 ms between tries, 250 of them give mpv about five seconds to open its pipe.
 */
const TRIES = 250
const ANSWER_MS = 4000

/** Something mpv tells by itself. */
export type MpvNews = { event?: unknown; name?: unknown; data?: unknown }
export type MpvPipe = {
  /** What is sent before mpv listens waits for it. */
  send(...commands: unknown[][]): void
  /**
   * A failure or a timeout resolves to a refusal; the promise does not reject.
   */
  get(property: string): Promise<{ ok: true; data: unknown } | Refused>
  close(): void
}

/**
 * Counts from 1 across all pipes of this module. mpv answers a command sent without a number as
 * request 0, which therefore matches no question.
 */
let lastRequest = 0

/** Talks to an mpv that was started just now: one JSON object a line, both ways. */
export function mpvPipe(path: string, hears: { news(news: MpvNews): void; silent(): void }): MpvPipe {
  const asked = new Map<number, (answer: { ok: true; data: unknown } | Refused) => void>()
  let socket: Socket | undefined
  let waiting = ''
  let closed = false

  const lines = lineCutter(line => {
    const said = fieldsOf(line)
    const answered = asked.get(said.request_id as number)
    // Besides events, this passes on the answers to plain commands and those that come after their
    // question timed out.
    if (!answered) return hears.news(said)
    const word = typeof said.error === 'string' && said.error !== '' ? said.error : 'mpv refused'
    answered(word === 'success' ? { ok: true, data: said.data } : refused(word))
  })

  function dial(tries: number): void {
    if (closed) return
    const line = connect(path)
    line.on('connect', () => {
      // close() may run while the connection is being made, when there is no socket yet for it to
      // destroy.
      if (closed) return void line.destroy()
      socket = line
      const watch = WATCHED.map((name, index) => ({ command: ['observe_property', index + 1, name] }))
      // The watches go first, then the waiting text in the order it was sent. From here on write()
      // uses the socket and leaves the waiting text alone.
      line.write(watch.map(asLine).join('') + waiting)
    })
    line.on('data', bytes => lines.push(bytes))
    line.on('error', () => {
      if (socket || closed) return
      if (tries > 1) setTimeout(() => dial(tries - 1), TRY_EVERY_MS)
      else hears.silent()
    })
  }
  const write = (text: string) => {
    if (socket) socket.write(text)
    else waiting += text
  }

  dial(TRIES)
  return {
    send: (...commands) => write(commands.map(command => asLine({ command })).join('')),
    get(property) {
      const request_id = ++lastRequest
      return new Promise(resolve => {
        const answer = (said: { ok: true; data: unknown } | Refused) => {
          clearTimeout(late)
          asked.delete(request_id)
          resolve(said)
        }
        // The time runs from the asking, so it includes any wait for mpv to listen.
        const late = setTimeout(() => answer(refused('mpv did not answer')), ANSWER_MS)
        asked.set(request_id, answer)
        write(asLine({ command: ['get_property', property], request_id }))
      })
    },
    close() {
      closed = true
      socket?.destroy()
    },
  }
}

const asLine = (said: object) => `${JSON.stringify(said)}\n`
