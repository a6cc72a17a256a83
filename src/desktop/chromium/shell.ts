import { spawn } from 'node:child_process'
import { dirname, win32 } from 'node:path'
import { pathToFileURL } from 'node:url'
import { isPlainFolder } from '../../base/files-and-folders.ts'
import { systemProgram, windowsFolder } from '../../base/run-program.ts'
import type { Shell } from '../desktop.ts'
import { shortcutTarget } from './shortcut-target.ts'
import { moveToTrash } from './trash.ts'

/** A program that still runs after this long has opened what it was given. */
const OPENING_MS = 3000
const EXPLORER = 'explorer.exe'

/** What other programs do for the person, asked through the platform's own commands. */
export function platformShell(platform = process.platform): Shell {
  const openPath = (path: string) => opened(...opener(platform, path))
  return {
    openAddress: address => opened(...opener(platform, address)),
    openPath,
    showInFolder(path) {
      opened(...selecting(platform, path))
        // What stands in front of a name that does not exist may be a program.
        .catch(() => (isPlainFolder(dirname(path)) ? openPath(dirname(path)) : undefined))
        .catch(() => {})
    },
    trash: path => moveToTrash(path, platform),
    thumbnail: async () => undefined,
    icon: async () => undefined,
    shortcutTarget,
  }
}

type Command = [program: string, words: string[]]

function opener(platform: NodeJS.Platform, target: string): Command {
  if (platform === 'darwin') return ['/usr/bin/open', ['--', target]]
  // No shell reads the target here, as it would with `start`.
  if (platform === 'win32') return [systemProgram('rundll32', platform), ['url.dll,FileProtocolHandler', target]]
  return ['xdg-open', [target]]
}

function selecting(platform: NodeJS.Platform, path: string): Command {
  if (platform === 'darwin') return ['/usr/bin/open', ['-R', '--', path]]
  if (platform === 'win32') {
    // The Explorer reads its line itself, and knows neither a word all in quotes nor slashes. No name holds a quote.
    const named = win32.normalize(path).replaceAll('"', '')
    return [win32.join(windowsFolder(), EXPLORER), [`/select,"${named}"`]]
  }
  const files = ['org.freedesktop.FileManager1', '/org/freedesktop/FileManager1'] as const
  const what = [`array:string:${pathToFileURL(path)}`, 'string:']
  return ['dbus-send', ['--session', '--print-reply', `--dest=${files[0]}`, files[1], `${files[0]}.ShowItems`, ...what]]
}

function opened(program: string, words: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const isExplorer = program.endsWith(EXPLORER)
    const how = { stdio: 'ignore', detached: true, windowsHide: true, windowsVerbatimArguments: isExplorer } as const
    const child = spawn(program, words, how)
    const timer = setTimeout(resolve, OPENING_MS)
    child.once('error', reject)
    child.once('exit', code => {
      clearTimeout(timer)
      // Explorer answers 1 when all went well.
      if (code === 0 || isExplorer) resolve()
      else reject(new Error(`no program on this computer opens it (${program} ended with ${code})`))
    })
    child.unref()
  })
}
