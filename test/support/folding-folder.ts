import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll } from 'vitest'
import { tempFolder } from './temp-folder.ts'

let drive: string | undefined

/**
 * A new folder on a disk that folds letter case, as most people have: the temporary folder's own on Windows and macOS. On
 * Linux an exFAT drive is mounted for it, which also counts time in whole seconds and marks all files as programs;
 * undefined where that cannot be done (it takes root, exfatprogs and exfat-fuse).
 */
export function foldingFolder(): string | undefined {
  const folder = tempFolder('folding')
  if (existsSync(folder.toUpperCase())) return folder
  drive ??= mountDrive(folder)
  return drive && mkdtempSync(join(drive, 'copy-'))
}

function mountDrive(folder: string): string | undefined {
  const [image, mounted] = [join(folder, 'image'), join(folder, 'drive')]
  const run = (program: string, ...args: string[]) => execFileSync(program, args, { stdio: 'pipe' }).toString().trim()
  writeFileSync(image, '')
  truncateSync(image, 2 ** 30)
  mkdirSync(mounted)
  let device = ''
  try {
    run('mkfs.exfat', image)
    device = run('losetup', '--find', '--show', image)
    run('mount.exfat-fuse', '-o', 'entry_timeout=0,attr_timeout=0', device, mounted)
  } catch {
    if (device) run('losetup', '--detach', device)
    return undefined
  }
  afterAll(() => {
    run('umount', '--lazy', mounted)
    run('losetup', '--detach', device)
    drive = undefined
  })
  return mounted
}
