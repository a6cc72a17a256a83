import { execFile } from 'node:child_process'
import { lstatSync, mkdirSync, statSync, writeFileSync } from 'node:fs'
import { cp, lstat, rename, rm } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve } from 'node:path'
import { promisify } from 'node:util'
import { fittedName } from '../../base/file-names.ts'
import { canBeCopied, lstatAt } from '../../base/files-and-folders.ts'
import { xdgFolder } from '../../base/program-folders.ts'
import { powerShell } from '../../base/run-program.ts'
import { localSecond } from '../../base/times.ts'

const run = promisify(execFile)

const NOTE = '.trashinfo'

const FINDER = [
  '-e',
  'on run argv',
  '-e',
  'tell application "Finder" to delete POSIX file (item 1 of argv)',
  '-e',
  'end run',
]
const RECYCLE = `Add-Type -AssemblyName Microsoft.VisualBasic
$bin = [Microsoft.VisualBasic.FileIO.FileSystem]
if (Test-Path -LiteralPath $env:TRASH_PATH -PathType Container) { $bin::DeleteDirectory($env:TRASH_PATH, 'OnlyErrorDialogs', 'SendToRecycleBin') }
else { $bin::DeleteFile($env:TRASH_PATH, 'OnlyErrorDialogs', 'SendToRecycleBin') }`

/** Puts a file or folder where people find it again. Rejects with the reason when it still lies in its place. */
export async function moveToTrash(path: string, platform = process.platform): Promise<void> {
  const full = resolve(path)
  await lstat(full)
  if (platform === 'darwin') await run('/usr/bin/osascript', [...FINDER, full])
  else if (platform === 'win32') {
    const { program, args } = powerShell(RECYCLE)
    await run(program, args, { windowsHide: true, env: { ...process.env, TRASH_PATH: full } })
  } else await moveToFreedesktopTrash(full)
}

/** `from` is what a moved file's old place is told from: the drive's own folder, or nothing in the person's trash. */
type Trash = { folder: string; from?: string }

async function moveToFreedesktopTrash(path: string): Promise<void> {
  const own: Trash = { folder: join(xdgFolder('DATA'), 'Trash') }
  mkdirSync(own.folder, { recursive: true, mode: 0o700 })
  const drive = statSync(dirname(path)).dev
  const trash = statSync(own.folder).dev === drive ? own : (trashOfDrive(path, drive) ?? own)
  mkdirSync(join(trash.folder, 'files'), { recursive: true, mode: 0o700 })
  mkdirSync(join(trash.folder, 'info'), { recursive: true, mode: 0o700 })
  const name = takeName(trash, path)
  const place = join(trash.folder, 'files', name)
  try {
    await rename(path, place).catch(error => {
      if (error.code !== 'EXDEV') throw error
      return moveByCopy(path, place)
    })
  } catch (error) {
    // What was copied whole stays to be found, since some of it may be gone from its old place.
    if (!lstatAt(place)) await rm(join(trash.folder, 'info', name + NOTE), { force: true })
    throw error
  }
}

/** Each drive has a trash of its own, so that nothing is copied; nothing where none can be made. */
function trashOfDrive(path: string, drive: number): Trash | undefined {
  let top = dirname(path)
  while (dirname(top) !== top && statSync(dirname(top)).dev === drive) top = dirname(top)
  const person = process.getuid!()
  try {
    const shared = lstatSync(join(top, '.Trash'))
    // Only with the mark that keeps people from each other's files.
    if (shared.isDirectory() && shared.mode & 0o1000) return { folder: join(top, '.Trash', String(person)), from: top }
  } catch {
    // None for everybody; one of the person's own may be made.
  }
  try {
    const folder = join(top, `.Trash-${person}`)
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    return lstatSync(folder).isDirectory() ? { folder, from: top } : undefined
  } catch {
    return undefined
  }
}

/** Writes where the file lay, under a name that is free: whoever makes that note has the name. */
function takeName({ folder, from }: Trash, path: string): string {
  const place = (from === undefined ? path : relative(from, path)).split('/').map(encodeURIComponent).join('/')
  const note = `[Trash Info]\nPath=${place}\nDeletionDate=${localSecond(Date.now()).replace(' ', 'T')}\n`
  for (let number = 1; ; number++) {
    const noteName = fittedName(basename(path), number === 1 ? NOTE : `.${number}${NOTE}`)
    const name = noteName.slice(0, -NOTE.length)
    try {
      writeFileSync(join(folder, 'info', noteName), note, { flag: 'wx', mode: 0o600 })
      return name
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

async function moveByCopy(path: string, place: string): Promise<void> {
  try {
    await cp(path, place, {
      recursive: true,
      preserveTimestamps: true,
      verbatimSymlinks: true,
      errorOnExist: true,
      filter: canBeCopied,
    })
  } catch (error) {
    await rm(place, { recursive: true, force: true })
    throw error
  }
  await rm(path, { recursive: true })
}
