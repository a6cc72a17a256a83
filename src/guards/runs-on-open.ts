import { posix, win32 } from 'node:path'
import { DOTS_AT_END } from '../base/texts.ts'

/** Endings of files that start something when they are opened. */
export const PROGRAM_EXT: ReadonlySet<string> = new Set(
  `.exe .bat .cmd .com .ps1 .psm1 .psd1 .lnk .url .vbs .vbe .js .jse .wsf .wsh .hta .msi .msp .mst .scr .pif .cpl .reg
   .jar .app .command .sh .bash .zsh .fish .desktop .plist .scpt .inf .dll .sys .appref-ms .appx .msix .msc .chm .scf
   .settingcontent-ms .library-ms .search-ms .searchconnector-ms .application .gadget .diagcab .appinstaller .msixbundle
   .appxbundle .sct .wsc .ws .psc1 .xll .iqy .slk .website .mht .mhtml .py .pyw .pyz .iso .img .vhd .vhdx
   .terminal .tool .inetloc .fileloc`.split(/\s+/),
)

/** Whether opening a file may run it: by its own name or by that of the file which it leads to. */
export function runsOnOpen(
  path: string,
  real: string,
  platform: NodeJS.Platform = process.platform,
  /** It is a file that its owner may run. */
  isRunnable = false,
): boolean {
  // What has no ending is run in a terminal there.
  if (platform === 'darwin' && isRunnable && programExtOf(real, platform) === '') return true
  return [path, real].some(one => PROGRAM_EXT.has(programExtOf(one, platform)))
}

/** The ending of a path's last name in lower case, as the system reads it: Windows passes over dots and blanks at the end. */
export function programExtOf(path: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32') return posix.extname(path).toLowerCase()
  return win32.extname(win32.basename(path).replace(DOTS_AT_END, '')).toLowerCase()
}
