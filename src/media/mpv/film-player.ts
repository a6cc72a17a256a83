import { type ChildProcess, spawn } from 'node:child_process'
import { join } from 'node:path'
import type { Person } from '../../channels/person.ts'
import { type FilmOptions, type FilmRect, playerChannels } from '../../channels/player.ts'
import type { Change, Window } from '../../desktop/desktop.ts'
import type { FilmMeans } from './film-means.ts'
import type { FilmWindow } from './film-window.ts'
import { loadCommands, type MpvNews, type MpvPipe, mpvPipe, startArguments, toControls } from './mpv-commands.ts'

const TIME_EVERY_MS = 250
/** A window that changes its size has its new one only after a moment. */
const PLACE_AGAIN_MS = [80, 350]
const REDRAW_AGAIN_MS = 60
const MOVES: Change[] = ['resized', 'restored', 'maximised', 'shown', 'full', 'unfull']

type Start = {
  owner: Person
  window: Window
  film: FilmWindow
  means: FilmMeans
  /** Tells the pipes and logs of one run apart. */
  number: number
  screenScale: number
  options: FilmOptions
  ended(): void
}

/** One mpv with its window. It starts idle, shows one film after the other, and rests in between. */
export class FilmPlayer {
  /** The number by which the page knows the film that it shows now. */
  id?: number
  readonly owner: Person
  readonly #window: Window
  readonly #film: FilmWindow
  readonly #means: FilmMeans
  readonly #mpv: ChildProcess
  readonly #pipe: MpvPipe
  readonly #ended: () => void
  #isDead = false
  #rect?: FilmRect
  #timeSent = 0
  #isFull = false
  /** The window was in full screen before the film went there. */
  #wasFull = false
  /** What the buttons were last told. */
  #scale: number
  /** The clip plays that readies mpv, and nobody sees it. */
  #warming = false

  constructor({ owner, window, film, means, number, screenScale, options, ended }: Start) {
    this.owner = owner
    this.#window = window
    this.#film = film
    this.#means = means
    this.#ended = ended
    this.#scale = inThousandths(screenScale * window.page.zoom) || 1
    const name = `mpv-${process.pid}-${number}`
    const pipe = `\\\\.\\pipe\\velloran-${name}`
    const logs = process.env.VELLORAN_MPV_LOG
    const words = startArguments({
      window: film.handle,
      pipe,
      log: logs && join(logs, `${name}.log`),
      controls: means.controls,
      scale: this.#scale,
      keys: means.keys,
      options,
    })
    this.#mpv = spawn(means.mpv, words, { stdio: 'ignore', windowsHide: true })
    this.#mpv.on('error', () => this.#end('error', 'mpv could not start'))
    this.#mpv.on('exit', () => this.#end('exit'))
    this.#pipe = mpvPipe(pipe, {
      news: news => this.#hear(news),
      // It would never show the next film either.
      silent: () => this.#end('error', 'mpv did not answer'),
    })
    this.#warmUp()
  }

  show(id: number, source: string, isStream: boolean, rect: FilmRect | undefined, options: FilmOptions): void {
    this.id = id
    this.#timeSent = 0
    this.#warming = false
    this.send(...loadCommands(source, options, isStream))
    this.place(rect)
  }

  send(...commands: unknown[][]): void {
    this.#pipe.send(...commands)
  }
  get(property: string): ReturnType<MpvPipe['get']> {
    return this.#pipe.get(property)
  }

  /** Puts the film over its place in the page; without one it is hidden. */
  place(rect: FilmRect | undefined): void {
    this.#film.wake()
    this.#rect = rect
    const factor = rect ? this.#film.factor(rect.vw) : 0
    if (!rect || !(factor > 0) || rect.w < 2 || rect.h < 2) {
      this.#film.hide()
      return
    }
    if (this.#film.place(rect, factor)) {
      const redraw = () => this.send(toControls('redraw'))
      redraw()
      setTimeout(redraw, REDRAW_AGAIN_MS)
    }
    const scale = inThousandths(factor)
    if (Math.abs(scale - this.#scale) <= 0.001) return
    this.#scale = scale
    this.send(toControls('scale', String(scale)))
  }

  /** The page's window changed, and the film with it. */
  follow(what: Change): void {
    if (what === 'unfull' && this.#isFull) {
      this.#wasFull = true
      this.send(['set_property', 'fullscreen', false])
    }
    if (!MOVES.includes(what)) return
    const again = () => this.id && this.#rect && this.place(this.#rect)
    again()
    for (const ms of PLACE_AGAIN_MS) setTimeout(again, ms)
  }

  /** The film is over; another one can start here at once. */
  rest(): void {
    this.#setFull(false)
    this.id = undefined
    this.#film.showHand(false)
    this.send(['set_property', 'fullscreen', false])
    this.#warmUp()
    this.send(toControls('menu', 'close'))
    this.#film.rest()
  }

  kill(): void {
    if (this.#isDead) return
    this.#isDead = true
    this.id = undefined
    this.#ended()
    this.#pipe.close()
    this.#mpv.kill()
    this.#film.destroy()
  }

  #end(...why: [name: string, value?: string]): void {
    this.#tell(...why)
    this.kill()
  }

  #tell(name: string, ...value: [unknown?]): void {
    if (this.id) this.owner.tell(playerChannels.onEvent, this.id, name, ...value)
  }

  #warmUp(): void {
    const { clip } = this.#means
    this.#warming = clip !== undefined
    const set = (name: string, value: unknown) => ['set_property', name, value]
    if (clip) this.send(set('mute', true), set('pause', false), set('start', 'none'), ['loadfile', clip, 'replace'])
    else this.send(['stop'])
  }

  #hear({ event, name, data }: MpvNews): void {
    if (event === 'playback-restart' && this.#warming && !this.id) {
      this.#warming = false
      this.send(['set_property', 'pause', true])
    } else if (event === 'file-loaded') {
      this.#film.wake()
      this.#tell('loaded')
    } else if (event === 'property-change' && typeof name === 'string') {
      this.#changed(name, data)
    }
  }

  #changed(name: string, value: unknown): void {
    switch (name) {
      case 'user-data/velloran/pointer':
        this.#film.showHand(value === 'hand')
        return
      case 'user-data/velloran/menu':
        this.#tell('menu', value === true)
        return
      case 'user-data/velloran/prefs':
        if (value) this.#tell('prefs', value)
        return
      case 'time-pos':
        if (Date.now() - this.#timeSent < TIME_EVERY_MS) return
        this.#timeSent = Date.now()
        break
      case 'fullscreen':
        if (this.id) this.#setFull(value === true)
        break
      case 'dwidth':
      case 'dheight':
        this.#film.wake()
    }
    this.#tell(name, value)
  }

  /** The page's window goes to full screen with the film, and back unless it had been there before. */
  #setFull(yes: boolean): void {
    if (this.#isFull === yes) return
    this.#isFull = yes
    if (yes) this.#wasFull = this.#window.is.full
    if (!this.#wasFull) this.#window.act(yes ? 'full' : 'unfull')
  }
}

const inThousandths = (value: number): number => Math.round(value * 1000) / 1000
