/*
 * Connects to a freshly started mpv and carries JSON lines both ways. It dials again until the
 * pipe exists, gathering outgoing text meanwhile, and sends that text right behind its requests to
 * watch properties. Incoming lines either settle a numbered question or go to the listener as
 * news.
 */
import { connect, type Socket } from 'node:net'
import { fieldsOf } from '../../base/json-of.ts'
import { lineCutter } from '../../base/line-cutter.ts'
import { type Refused, refused } from '../../base/refused.ts'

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
const TRIES = 250
const ANSWER_MS = 4000

/** Something mpv tells by itself. */
export type MpvNews = { event?: unknown; name?: unknown; data?: unknown }
export type MpvPipe = {
  /** What is sent before mpv listens waits for it. */
  send(...commands: unknown[][]): void
  get(property: string): Promise<{ ok: true; data: unknown } | Refused>
  close(): void
}

let lastRequest = 0

/** Talks to an mpv that was started just now: one JSON object a line, both ways. */
export function mpvPipe(path: string, hears: { news(news: MpvNews): void; silent(): void }): MpvPipe {
  // Questions still open, by number. An entry leaves when its answer or its timeout comes,
  // whichever is first.
  const asked = new Map<number, (answer: { ok: true; data: unknown } | Refused) => void>()
  let socket: Socket | undefined
  let waiting = ''
  let closed = false

  const lines = lineCutter(line => {
    const said = fieldsOf(line)
    const answered = asked.get(said.request_id as number)
    if (!answered) return hears.news(said)
    // mpv puts the word "success" in the error field when all went well; another word, such as
    // "property unavailable", becomes the refusal's text.
    const word = typeof said.error === 'string' && said.error !== '' ? said.error : 'mpv refused'
    answered(word === 'success' ? { ok: true, data: said.data } : refused(word))
  })

  function dial(tries: number): void {
    if (closed) return
    const line = connect(path)
    line.on('connect', () => {
      if (closed) return void line.destroy()
      socket = line
      // mpv reports a watched property once at the start and then at each change, so the listener
      // learns the first values without asking.
      const watch = WATCHED.map((name, index) => ({ command: ['observe_property', index + 1, name] }))
      line.write(watch.map(asLine).join('') + waiting)
    })
    line.on('data', bytes => lines.push(bytes))
    line.on('error', () => {
      // Only a failure before the first connection leads to another try or, after the last one, to
      // silent().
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
        const late = setTimeout(() => answer(refused('mpv did not answer')), ANSWER_MS)
        asked.set(request_id, answer)
        write(asLine({ command: ['get_property', property], request_id }))
      })
    },
    close() {
      // Set first, because a retry may still be scheduled; it sees the flag and stops. Open
      // questions end by their own timeout.
      closed = true
      socket?.destroy()
    },
  }
}

const asLine = (said: object) => `${JSON.stringify(said)}\n`
