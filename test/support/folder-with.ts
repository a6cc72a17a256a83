import { cpSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { tempFolder } from './temp-folder.ts'

/** A new folder of this name that holds these files. */
export function folderWith(name: string, files: Record<string, string>): string {
  const folder = join(tempFolder('work'), name)
  mkdirSync(folder)
  writeFiles(folder, files)
  return folder
}

/** Writes files into a folder; null deletes one. */
export function writeFiles(folder: string, files: Record<string, string | null>): void {
  for (const [path, text] of Object.entries(files)) {
    if (text === null) rmSync(join(folder, path), { recursive: true, force: true })
    else writeAt(join(folder, path), text)
  }
}

/** Writes a file, with the folders on the way there. */
export function writeAt(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
}

/** Copies a project as a person would, again where an engine has just closed its store and taken files of it along. */
export function copyFolder(from: string, to: string): void {
  for (let tries = 1; ; tries++)
    try {
      return void cpSync(from, to, { recursive: true })
    } catch (error) {
      if (tries === 9 || (error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
}
