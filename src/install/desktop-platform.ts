/** What the desktop runtime offers to the vault code. A process without it (the tool, a headless service) has none. */
type DesktopPlatform = {
  /** The platform's user-data folder, looked up at each call. */
  userDataDir(): string
  /** Moves a file or folder to the operating system's trash. */
  trash(path: string): Promise<void>
  /** The packaged application's resources folder. */
  resourcesPath: string
  isPackaged: boolean
}

let platform: DesktopPlatform | undefined

/** The desktop runtime this process runs in, or undefined in a headless process. */
export function desktopPlatform(): DesktopPlatform | undefined {
  return platform
}

/** Called once by the application's main process, before anything asks for a folder. */
export function setDesktopPlatform(given: DesktopPlatform | undefined): void {
  platform = given
}
