import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { adoptLoginPathInBackground } from '../install/login-path.ts'
import type { Install } from './install.ts'

/** Has the programs that we start find others: with the person's own search path, on Windows with our runtime first. */
export async function completeSearchPath({ resourcesFolder, applicationFolder }: Install): Promise<void> {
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

/** For whoever asked to see what the application notes. */
function say(text: string): void {
  if (process.env.VELLORAN_CONSOLE === '1') process.stdout.write(`[runtime] ${text}\n`)
}
