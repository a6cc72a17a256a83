import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { adoptLoginPathInBackground } from '../install/login-shell-path.ts'
import type { Install } from './where-installed.ts'

/**
 * Has the programs that we start find others: with the person's own search path, on Windows with our runtime first. With
 * `echo` the terminal hears of it.
 */
export async function completeSearchPath(
  { resourcesFolder, applicationFolder }: Install,
  echo: boolean,
): Promise<void> {
  const say = (text: string) => void (echo && process.stdout.write(`[runtime] ${text}\n`))
  if (process.platform === 'win32') {
    const places = [join(resourcesFolder, 'msvc'), join(applicationFolder, 'resources', 'msvc')]
    const found = places.find(existsSync)
    if (found) process.env.PATH = [found, process.env.PATH].filter(Boolean).join(delimiter)
    say(found ? `prepended ${found} to PATH` : `msvc bundle not found (checked: ${places.join(', ')})`)
    return
  }
  const adopted = await adoptLoginPathInBackground()
  if (!adopted) return
  say(
    `PATH ${adopted.fromShell ? 'from the login shell' : 'not given by the login shell; the floor added'}: ${adopted.after}`,
  )
}
