import { existsSync, mkdirSync, statSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative } from 'node:path'
import { readableText } from '../base/readable-text.ts'
import { replaceFile } from '../base/replace-file.ts'
import { getBaseDataDir } from './base-data-folder.ts'

/** The companion scripts that other programs start by a stored path. */
const APPIMAGE_SCRIPTS = ['vornide-mcp.js', 'share-cli.js', 'cli-auth.js', 'cli-mcp.js']

type StableRun = { execPath: string; script: string }

/** The running AppImage file, whose path stays while the folder it is mounted in changes at every launch. */
export function appImageFile(env = process.env, platform: NodeJS.Platform = process.platform): string | undefined {
  const file = env.APPIMAGE
  if (platform !== 'linux' || !file || !isAbsolute(file)) return undefined
  try {
    return statSync(file).isFile() ? file : undefined
  } catch {
    return undefined
  }
}

export function shimDir(dataFolder: string): string {
  return join(dataFolder, 'bin', 'appimage')
}

/** A script that loads the real one at this path from the folder of the executable running it. */
function shimText(relativePath: string): string {
  const real = `require('node:path').join(require('node:path').dirname(process.execPath), ${JSON.stringify(relativePath)})`
  return [
    '// Written by Velloran. The application runs from an AppImage, whose files lie in a folder that changes at every',
    '// launch; this file stays, and loads the real script found beside the runtime that runs it.',
    `import(require('node:url').pathToFileURL(${real}).href)`,
    '',
  ].join('\n')
}

/** Writes the shim of every companion script there is; answers the shims by script file name. */
export function writeShims(places: { dataDir: string; scriptDir: string; execPath: string }): Record<string, string> {
  const folder = shimDir(places.dataDir)
  const shims: Record<string, string> = {}
  for (const name of APPIMAGE_SCRIPTS) {
    const script = join(places.scriptDir, name)
    if (!existsSync(script)) continue
    const shim = join(folder, name)
    const text = shimText(relative(dirname(places.execPath), script).replaceAll('\\', '/'))
    if (readableText(shim) !== text) {
      mkdirSync(folder, { recursive: true })
      replaceFile(shim, text)
    }
    shims[name] = shim
  }
  return shims
}

/** The program and script to store where a later launch must find them; undefined outside an AppImage. */
export function stableRun(
  script: string,
  options: { env?: NodeJS.ProcessEnv; platform?: NodeJS.Platform; dataDir?: string } = {},
): StableRun | undefined {
  const execPath = appImageFile(options.env, options.platform)
  if (!execPath) return undefined
  const shim = join(shimDir(options.dataDir ?? getBaseDataDir()), basename(script))
  return existsSync(shim) ? { execPath, script: shim } : undefined
}
