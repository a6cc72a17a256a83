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
