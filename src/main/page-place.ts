import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { chooseUiAtLaunch } from '../app/ui-launch.ts'
import { originOf } from '../guards/web-guard.ts'
import { authOrigin, uiUrl } from '../vault/cloud/origins.ts'
import type { Install } from './where-installed.ts'

/** Where the page comes from in this run. */
export type PagePlace = {
  /** The folder on this computer that holds it. */
  folder?: string
  address: string
  origin: string
  /** It was downloaded after the install. */
  isDownloaded: boolean
  /** Newer ones are looked for. */
  isRenewed: boolean
}

const LOCAL = 'app://local/app/'
/** A page under development is served by its own tools. */
const DEVELOPED = 'http://localhost:3000/app'

/** Whether somebody works on the page itself: it comes from a server on this machine. */
export function isDevelopmentRun({ isPackaged }: Install): boolean {
  const usual = servesOwnPage(isPackaged) ? LOCAL : DEVELOPED
  return !isPackaged && /^http:\/\/(localhost|127\.0\.0\.1)(:\d+)?\//.test(`${uiUrl(usual)}/`)
}

export function choosePage(install: Install): PagePlace {
  const isLocal = servesOwnPage(install.isPackaged)
  const downloaded = isLocal ? chooseUiAtLaunch() : null
  const folder = isLocal ? folderWithPage(install, downloaded) : undefined
  const address = uiUrl(isLocal ? (folder ? LOCAL : `${authOrigin()}/app`) : DEVELOPED)
  return {
    folder,
    address,
    origin: originOf(address),
    isDownloaded: !!downloaded && folder === downloaded,
    isRenewed: isLocal,
  }
}

/** A checkout does so where it is asked to. */
const servesOwnPage = (isPackaged: boolean): boolean => isPackaged || process.env.VELLORAN_LOCAL_UI === '1'

function folderWithPage(install: Install, downloaded: string | null): string | undefined {
  const folders = [
    ...(downloaded ? [downloaded] : []),
    join(install.resourcesFolder, 'ui'),
    ...(install.isPackaged ? [] : [join(install.applicationFolder, 'dist', 'stand-ins', 'page')]),
  ]
  return folders.find(folder => existsSync(join(folder, 'index.html')))
}
