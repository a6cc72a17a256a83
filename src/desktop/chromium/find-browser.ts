import { accessSync, constants } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

/** The program of an installed Chromium, Chrome or Edge. `VELLORAN_CHROMIUM` names another one. */
export function findBrowser(platform = process.platform, environment = process.env): string | undefined {
  if (environment.VELLORAN_CHROMIUM) return [environment.VELLORAN_CHROMIUM].find(isProgram)
  return places(platform, environment).find(isProgram)
}

function places(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv): string[] {
  if (platform === 'win32') {
    const roots = [environment.PROGRAMFILES, environment['PROGRAMFILES(X86)'], environment.LOCALAPPDATA]
    const programs = ['Google\\Chrome\\Application\\chrome.exe', 'Chromium\\Application\\chrome.exe']
    const edge = 'Microsoft\\Edge\\Application\\msedge.exe'
    return [...programs, edge].flatMap(program => roots.flatMap(root => (root ? [`${root}\\${program}`] : [])))
  }
  if (platform === 'darwin') {
    return ['Google Chrome', 'Chromium', 'Microsoft Edge'].flatMap(name =>
      ['/Applications', join(homedir(), 'Applications')].map(folder => `${folder}/${name}.app/Contents/MacOS/${name}`),
    )
  }
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']
  const folders = [...(environment.PATH ?? '').split(delimiter).filter(Boolean), '/usr/bin', '/snap/bin']
  return names.flatMap(name => folders.map(folder => join(folder, name)))
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}
