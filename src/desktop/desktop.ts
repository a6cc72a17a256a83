// All that Velloran knows of the desktop. Two hosts stand behind it: Electron, and a browser installed on the machine.
import type { Picture } from './picture.ts'

export type Desktop = {
  /** Windows, the tray, shortcuts and the key store only after this. */
  readonly ready: Promise<void>
  readonly facts: Facts
  readonly channels: Channels
  readonly shell: Shell
  readonly clipboard: Clipboard
  readonly keyStore: KeyStore
  /** Absent where the application hears no keys that are pressed elsewhere. */
  readonly shortcuts?: Shortcuts
  readonly screen: Screen
  /** Absent where the application can't replace itself. */
  readonly updater?: Updater

  openWindow(options: WindowOptions): Window
  /** All that are open, the first opened first. */
  windows(): Window[]
  focused(): Window | undefined

  /** Answers requests to `app://local/...`; set before the first window. */
  serveApp(answer: (address: string) => Response | Promise<Response>): void
  permit(rule: PermissionRule): void
  /** Forgets what pages have stored: local storage, databases, caches and workers. */
  clearPages(): Promise<void>

  /** Answers the place of the button; closing the box is `cancel`. */
  ask(box: Box, over?: Window): Promise<number>
  /** Answers full paths; an empty list when nothing was chosen. */
  choose(choice: Choice, over?: Window): Promise<string[]>
  tray(tray: { picture: Picture; tip: string; menu: TrayItem[]; opened(): void }): { destroy(): void }

  /** Whether this process is the first of its data folder. The first hears what later ones were started with. */
  lock(launched: (words: string[]) => void): boolean
  on(event: AppEvent, act: () => void): void
  on(event: 'process lost', act: (lost: { type: string; reason: string; code: number }) => void): void
  on(event: 'address opened', act: (address: string) => void): void
  setLoginItem(open: boolean, words: string[]): void
  /** Makes links of `scheme://` start a program, with the link behind these words. */
  claimScheme(scheme: string, words: string[]): void
  /** Ends in the order: "before quit", the windows, "will quit", the process. */
  quit(): void
  /** Ends at once, without the notices. */
  exit(code: number): never
  /** Starts the application again once this process has ended: with the same words, or with those of a later start. */
  relaunch(words?: string[]): void
}

/** `before quit` may come more than once; `activated` is a click on the icon in the macOS dock. */
type AppEvent = 'before quit' | 'will quit' | 'resumed' | 'activated'

export type Facts = {
  version: string
  /** Installed, and not run from its sources. */
  packaged: boolean
  /** The program to start for another one of this application, and the words before all others. */
  program: string
  programWords: string[]
  /** Holds `assets/`. */
  applicationFolder: string
  /** Holds `ui/` and `velloran/`. */
  resourcesFolder: string
  openedAtLogin: boolean
  /** Windows are shown by a browser of this computer, which may not start at all. */
  needsBrowser: boolean
  /** What pages of `app://local` tell other servers as their origin, where that is something else. */
  appOrigin?: string
  /** The processes that the platform runs for the application, with the memory of each; absent where it does not tell. */
  processes?(): Array<{ id: number; bytes: number }>
  folder(name: 'home' | 'pictures' | 'downloads' | 'documents' | 'desktop' | 'videos' | 'application data'): string
}

export type Caller = {
  /** The address of the frame that called; absent when that frame is gone. */
  address?: string
  /** Whether it is the page's main frame. */
  main: boolean
  page: Page
}
export type Handler = (caller: Caller, ...values: never[]) => unknown
export type Channels = {
  /** Says why a call is refused, or nothing. Set once, before the first handler; asked before every call of every channel. */
  guard(refusal: (caller: Caller, channel: string) => string | undefined): void
  /** A request: the handler's value, or the message of what it throws, goes back. */
  answer(channel: string, handler: Handler): void
  /** A one-way message; for a page that waits (`ask` of its side) the returned value is the answer, null when refused. */
  hear(channel: string, handler: Handler): void
  drop(channel: string): void
}

export type LoadFailure = { number: number; text: string; main: boolean }
export class LoadError extends Error {
  readonly number: number
  constructor(number: number, text: string) {
    super(`${text} (${number})`)
    this.number = number
  }
}

export type Page = {
  /** The same for as long as the window lives. */
  readonly id: number
  /** Rejects with a `LoadError`; number -3 when another load or `stop` took its place. */
  load(address: string): Promise<void>
  reload(fresh?: boolean): void
  stop(): void
  /** Ends the page's process, even one that runs in circles. */
  crash(): void
  repaint(): void
  readonly address: string
  /** Whether a load is on its way. */
  readonly loading: boolean
  zoom: number
  toolsOpen: boolean
  push(channel: string, ...values: unknown[]): void
  /** Calls a function of the page's own world by its name. Only for pages of ours. */
  run(name: string, ...values: unknown[]): Promise<unknown>
  picture(): Promise<Picture>
}

/** What the window's owner decides or hears about its page. Answers are wanted at once. */
export type PageRules = {
  /** A page wants to go somewhere; loads that we start ourselves are not asked about. */
  mayGo?(address: string, main: boolean): boolean
  /** A page wanted a new window. None is ever opened. */
  newWindow?(address: string): void
  /** Another document is on its way in the main frame. */
  started?(address: string): void
  ready?(): void
  /** `status` is the server's, where one was asked. */
  loaded?(address: string, status?: number): void
  failed?(failure: LoadFailure): void
  gone?(reason: string, code: number): void
  stuck?(yes: boolean): void
  said?(level: string, text: string, source: string, line: number): void
  /** The page's own script set its title. */
  titled?(title: string): void
  /** The person pressed a mouse button or a key in the page. */
  touched?(): void
}
/** A key that is ours: the page never sees it. The first rule that fits acts. */
export type KeyRule = { key: string; ctrl?: true; shift?: true; act(): void }

export type Change =
  'shown' | 'focused' | 'blurred' | 'maximised' | 'restored' | 'resized' | 'full' | 'unfull' | 'closed'
export type Bounds = { x: number; y: number; width: number; height: number }
export type WindowOptions = {
  title?: string
  bounds: { x?: number; y?: number; width: number; height: number }
  least?: { width: number; height: number }
  /** `main`: without a frame of its own, the page draws the bar. `overlay`: over everything, the page alone. */
  look: 'main' | 'framed' | 'plain' | 'overlay'
  background?: string
  icon?: Picture
  /** `soon`: as soon as its page has something to show, and until then nobody would miss it. */
  shown: boolean | 'soon'
  /** The name of the bridge that its pages get; none for pages without one. */
  bridge?: string
  keys?: KeyRule[]
  rules?: PageRules
  /** Asked when somebody closes the window; `false` leaves it open. Not asked by `destroy`. */
  mayClose?(): boolean
  changed?(what: Change): void
  /** A message of the operating system to the window, on Windows. */
  messages?: Record<number, () => void>
}
export type WindowAct =
  | 'show'
  | 'hide'
  | 'focus'
  | 'raise'
  | 'restore'
  | 'minimise'
  | 'maximise'
  | 'unmaximise'
  | 'full'
  | 'unfull'
  | 'close'
  | 'destroy'
export type Window = {
  readonly page: Page
  readonly is: {
    there: boolean
    shown: boolean
    minimised: boolean
    maximised: boolean
    focused: boolean
    full: boolean
  }
  act(what: WindowAct): void
  place(bounds: Bounds): void
  onTop(yes: boolean): void
  /** The operating system's handle of the window, on Windows. */
  handle(): Uint8Array | undefined
}

export type Box = {
  kind: 'warning' | 'question' | 'info'
  title?: string
  text: string
  detail?: string
  buttons: string[]
  /** The button that closing the box stands for. */
  cancel: number
  /** The button that Enter presses. */
  standard: number
}
export type Choice = {
  what: 'file' | 'folder' | 'save'
  several?: boolean
  /** Whether folders can be made while choosing. */
  make?: boolean
  title: string
  message?: string
  button?: string
  /** The folder or file that the chooser starts at. */
  start?: string
  filters?: Array<{ name: string; endings: string[] }>
}
export type TrayItem = { label: string; act(): void } | 'line'

export type PermissionRule = (asked: {
  name: string
  address?: string
  media: string[]
  /** Whether the page really asks for it now, and not only whether it could. */
  wanted: boolean
}) => boolean

export type Shell = {
  /** In the person's own browser. Whoever calls has checked the address. */
  openAddress(address: string): Promise<void>
  /** With the program that opens such files; a folder in the file manager. */
  openPath(path: string): Promise<void>
  showInFolder(path: string): void
  /** Rejects with the reason. */
  trash(path: string): Promise<void>
  /** The operating system's own picture of a file, and its icon; absent when it has none. */
  thumbnail(path: string, side: number): Promise<Picture | undefined>
  icon(path: string): Promise<Picture | undefined>
  /** What a Windows shortcut leads to. */
  shortcutTarget(path: string): string | undefined
}
export type Clipboard = { writeText(text: string): void; writePicture(picture: Picture): void }
/** What it locks opens only on this machine, for this person. */
export type KeyStore = { available(): boolean; lock(text: string): Uint8Array; unlock(bytes: Uint8Array): string }
export type Shortcuts = {
  /** Whether the keys are ours now; another program may hold them. Keys are named "CommandOrControl+Shift+4". */
  claim(keys: string, act: () => void): boolean
  holds(keys: string): boolean
  dropAll(): void
}
export type Display = { bounds: Bounds; workArea: Bounds; scale: number }
export type Screen = {
  primary(): Display
  cursor(): { x: number; y: number }
  /** The primary display's pixels; absent when there is no display to see. */
  capture(width: number, height: number): Promise<Picture | undefined>
}

export type Release = { version: string; releaseDate?: string; releaseNotes?: unknown }
export type UpdaterEvents = {
  checking(): void
  available(release: Release): void
  notAvailable(release: Release): void
  progress(progress: { percent?: number; bytesPerSecond?: number; transferred?: number; total?: number }): void
  downloaded(release: Release): void
  error(message: string): void
}
export type Updater = {
  join(events: UpdaterEvents): void
  /** Answers the newest release of the feed, if there is one. */
  check(): Promise<Release | undefined>
  /** Quits in the usual order, installs and starts again. */
  quitAndInstall(): void
}

/** What the application knows of itself before any window. */
export type DesktopSettings = {
  /** The application's name, as people read it. */
  name: string
  version: string
  /** The data folder: one process at a time holds its lock, and the pages' own data lie below it. */
  folder: string
  applicationFolder: string
  resourcesFolder: string
  /** The scripts that run in pages, as the build leaves them; a window names its bridge by the file. */
  pageScripts: string
  /** For a page that is being developed: any debugger may come to port 9222, and nothing is cached. */
  developing?: boolean
  softwareRendering?: boolean
  /** How large pages are drawn before anybody said so; a browser shows people each change of it. */
  firstZoom?: number
  /** How the application's page looks; boxes that a browser shows look the same, or else as the system does. */
  look?(): 'light' | 'dark' | undefined
  /** A window will be wanted at once: it opens while the application is still being loaded. */
  startsShown?: boolean
  /** What Windows knows the application by. */
  appId?: string
  /** Windows that nobody sees, as tests want them. */
  unseen?: boolean
  /** For tests of the guard: frames inside a page get its bridge, too. */
  bridgeInFrames?: boolean
  /** A page that lets a question wait for so long is stuck. */
  patienceMs?: number
  log?(line: string): void
  /** Whoever started this process does so again when it ends with this. */
  again?: number
  /** Ends the process, unless a test wants to live on. */
  end?(code: number): void
}

type Size = { width: number; height: number }

/** What a window asks for, no larger than the room that there is. */
export function fitting<Asked extends Size>(asked: Asked, room: Size): Asked {
  return { ...asked, width: Math.min(asked.width, room.width), height: Math.min(asked.height, room.height) }
}

/** Whether two texts name one address: a browser writes some letters its own way. */
export function isSameAddress(one: string, other: string): boolean {
  if (one === other) return true
  return URL.canParse(one) && URL.canParse(other) && new URL(one).href === new URL(other).href
}
