import { homedir } from 'node:os'
import { join } from 'node:path'
import { localDataFolder, settingsFolder } from '../../base/program-folders.ts'

/** Where agents' configuration files are looked for. */
export type HarnessContext = { home: string; platform: string; env: Record<string, string | undefined> }

/** The given context, with what it lacks taken from this process. */
export function defaultContext(given: Partial<HarnessContext> = {}): HarnessContext {
  return {
    home: given.home ?? homedir(),
    platform: given.platform ?? process.platform,
    env: given.env ?? process.env,
  }
}

export function inHome(context: HarnessContext, ...parts: string[]): string {
  return join(context.home, ...parts)
}

/** The folder that the agent's own variable names, or else the usual one in the home folder. */
export function homeOr(context: HarnessContext, variable: string, ...parts: string[]): string {
  return context.env[variable] || inHome(context, ...parts)
}

export function appData({ env, home }: HarnessContext): string {
  return settingsFolder('win32', env, home)
}

export function localAppData({ env, home }: HarnessContext): string {
  return localDataFolder(env, home)
}

/** Where programs of this system keep a person's settings. */
export function applicationData({ home, platform, env }: HarnessContext): string {
  return settingsFolder(platform, env, home)
}

export function localApplicationData(context: HarnessContext): string {
  return context.platform === 'win32' ? localAppData(context) : applicationData(context)
}
