import { existsSync } from 'node:fs'
import { paced } from '../../base/pace.ts'
import { type Refused, refused } from '../../base/refused.ts'
import type { Person } from '../../channels/person.ts'
import type { FilmOptions, FilmRect } from '../../channels/player.ts'
import type { Change, Desktop } from '../../desktop/desktop.ts'
import { streamFor } from '../streaming/media-address.ts'
import { type FilmMeans, filmMeans, isOurStream, isShare, mayPlay } from './film-means.ts'
import { FilmPlayer } from './film-player.ts'
import { pageCommand, READABLE } from './mpv-commands.ts'
import { windowsCalls } from './windows-calls.ts'

/** For so long a player waits for the next film of its page. */
const PARK_MS = 30_000

type FilmNeeds = {
  desktop: Pick<Desktop, 'facts' | 'windows' | 'screen' | 'on'>
  onWindowChange(listener: (page: number, what: Change) => void): void
  platform?: NodeJS.Platform
  calls?: typeof windowsCalls
}

/** The films that pages show: mpv draws each into a window of its own over the page. Only Windows has such windows. */
export class FilmPlayers {
  readonly #desktop: FilmNeeds['desktop']
  readonly #isWindows: boolean
  readonly #calls: typeof windowsCalls
  /** Looked for once. */
  #means?: { found: FilmMeans | undefined }
  readonly #players = new Set<FilmPlayer>()
  /** At most one for each page: it rests, and shows the next film at once. */
  readonly #spares = new Map<number, { player: FilmPlayer; until: NodeJS.Timeout }>()
  readonly #watched = new Set<number>()
  /** Numbers players and films alike. */
  #last = 0

  constructor({ desktop, onWindowChange, platform = process.platform, calls = windowsCalls }: FilmNeeds) {
    this.#desktop = desktop
    this.#isWindows = platform === 'win32'
    this.#calls = calls
    onWindowChange((page, what) => {
      for (const player of this.#players) if (player.id && player.owner.page === page) player.follow(what)
    })
    desktop.on('will quit', () => {
      for (const player of this.#players) player.kill()
    })
  }

  available(): boolean {
    return this.#found() !== undefined
  }

  /** Answers the film's number, or null when it can't be shown. */
  async open(
    owner: Person,
    asked: string | undefined,
    rect: FilmRect | undefined,
    options: FilmOptions,
  ): Promise<number | null> {
    if (!this.#isWindows || !asked) return null
    let isGone = false
    const forgetPage = owner.whenGone(() => {
      isGone = true
    })
    const source = await reachable(asked)
    forgetPage()
    // The cloud may have taken its time, and nobody could end the film of a page that left meanwhile.
    if (isGone || !mayPlay(source)) return null
    const player = this.#takeSpare(owner.page) ?? this.#start(owner, options)
    if (!player) return null
    const id = ++this.#last
    player.show(id, source, isOurStream(source), rect, options)
    return id
  }

  place(owner: Person, id: unknown, rect: FilmRect | undefined): void {
    this.#own(owner, id)?.place(rect)
  }

  command(owner: Person, id: unknown, asked: unknown[]): void {
    const command = pageCommand(asked)
    if (command) this.#own(owner, id)?.send(command)
  }

  async get(owner: Person, id: unknown, name: unknown): Promise<{ ok: true; data: unknown } | Refused> {
    const player = this.#own(owner, id)
    if (player && READABLE.includes(name as string)) return player.get(name as string)
    return refused("not a film's property the page may read")
  }

  close(owner: Person, id: unknown): void {
    const player = this.#own(owner, id)
    if (!player) return
    this.#spares.get(owner.page)?.player.kill()
    player.rest()
    this.#spares.set(owner.page, { player, until: setTimeout(() => player.kill(), paced(PARK_MS)) })
  }

  /** Only the page that opened a film may steer it. */
  #own({ page }: Person, id: unknown): FilmPlayer | undefined {
    return [...this.#players].find(player => player.id && player.id === id && player.owner.page === page)
  }

  #found(): FilmMeans | undefined {
    this.#means ??= { found: this.#isWindows ? filmMeans(this.#desktop.facts, this.#calls) : undefined }
    return this.#means.found
  }

  #takeSpare(page: number): FilmPlayer | undefined {
    const spare = this.#spares.get(page)
    clearTimeout(spare?.until)
    this.#spares.delete(page)
    return spare?.player
  }

  #start(owner: Person, options: FilmOptions): FilmPlayer | undefined {
    const means = this.#found()
    const window = this.#desktop.windows().find(({ page }) => page.id === owner.page)
    const parent = window?.handle()
    if (!means || !window || !parent) return undefined
    this.#endWithPage(owner)
    const film = means.windowIn(Buffer.from(parent).readBigInt64LE())
    if (!film) return undefined
    const screenScale = this.#desktop.screen.primary().scale
    const number = ++this.#last
    const ended = () => {
      this.#players.delete(player)
      if (this.#spares.get(owner.page)?.player === player) this.#takeSpare(owner.page)
    }
    let player: FilmPlayer
    try {
      player = new FilmPlayer({ owner, window, film, means, number, screenScale, options, ended })
    } catch {
      // Windows says of a damaged program at once that it can't be started.
      film.destroy()
      return undefined
    }
    this.#players.add(player)
    return player
  }

  /** Another document in the page knows nothing of its films. */
  #endWithPage({ page, whenGone }: Person): void {
    if (this.#watched.has(page)) return
    this.#watched.add(page)
    whenGone(() => {
      this.#watched.delete(page)
      for (const player of this.#players) if (player.owner.page === page) player.kill()
    })
  }
}

/** A file that lies only in the cloud has a stream. */
async function reachable(source: string): Promise<string> {
  if (isOurStream(source) || isShare(source) || existsSync(source)) return source
  return (await streamFor(source).catch(() => undefined)) ?? source
}
