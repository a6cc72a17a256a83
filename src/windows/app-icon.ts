import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Picture } from '../desktop/picture.ts'
import { createQuadIcon } from './drawn-icon.ts'

/** The icon of windows and of the tray; without a usable file of the install it is drawn here, in one size. */
export function appIcon(applicationFolder: string, side = 128): Picture {
  const shipped = pictureIn(join(applicationFolder, 'assets', 'icon.png'))
  return shipped && !shipped.empty ? shipped.resize(side, side) : createQuadIcon()
}

function pictureIn(file: string): Picture | undefined {
  try {
    return Picture.read(readFileSync(file))
  } catch {
    return undefined
  }
}
