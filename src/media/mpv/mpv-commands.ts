// What mpv is told at its start and with each film.
import { dirname, join } from 'node:path'
import type { FilmOptions } from '../../channels/player.ts'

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

export function startArguments({ window, pipe, log, controls, scale, keys, options }: Start): string[] {
  const { picture, sound, deband } = options
  const own = [`scale=${scale}`, `picture=${picture}`, `sound=${sound}`].map(option => `velloran_controls-${option}`)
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
  const [word, first, second] = asked
  if (word === 'escape' && asked.length === 1) return toControls('escape')
  if (word === 'corners') {
    const isCorner = typeof first === 'string' && /^#[\da-f]{6}$/i.test(first) && typeof second === 'number'
    return isCorner ? toControls('corners', first, String(second)) : undefined
  }
  if (!ALLOWED.includes(word as string)) return undefined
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
