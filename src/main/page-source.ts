import { existsSync, readFileSync, statSync } from 'node:fs'
import { extname, join } from 'node:path'
import { chooseUiAtLaunch } from '../app/ui-launch.ts'
import { APP_CSP, insideDir, originOf } from '../guards/web-guard.ts'
import { authOrigin, uiUrl } from '../vault/cloud/origins.ts'
import type { Install } from './where-installed.ts'

const LOCAL = 'app://local/app/'
/** A page under development is served by its own tools. */
const DEVELOPED = 'http://localhost:3000/app'

/** Where the page comes from in this run. */
export type PageSource = {
  /** The folder on this computer that holds it. */
  folder?: string
  address: string
  origin: string
  /** It was downloaded after the install. */
  isDownloaded: boolean
  /** Newer ones are looked for. */
  isRenewed: boolean
}

export function choosePage(install: Install): PageSource {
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

function folderWithPage(install: Install, downloaded: string | null): string | undefined {
  const folders = [
    ...(downloaded ? [downloaded] : []),
    join(install.resourcesFolder, 'ui'),
    ...(install.isPackaged ? [] : [join(install.applicationFolder, 'dist', 'stand-ins', 'page')]),
  ]
  return folders.find(folder => existsSync(join(folder, 'index.html')))
}

/** Whether somebody works on the page itself: it comes from a server on this machine. */
export function isDevelopmentRun({ isPackaged }: Install): boolean {
  const usual = servesOwnPage(isPackaged) ? LOCAL : DEVELOPED
  return !isPackaged && /^http:\/\/(localhost|127\.0\.0\.1)(:\d+)?\//.test(`${uiUrl(usual)}/`)
}

/** A checkout does so where it is asked to. */
const servesOwnPage = (isPackaged: boolean): boolean => isPackaged || process.env.VELLORAN_LOCAL_UI === '1'

/** Answers requests to `app://local/` with the files of the page's folder. What names no file is a place within the page. */
export function appPages(folder: string): (address: string) => Response {
  return address => {
    try {
      return answerFor(folder, address)
    } catch (error) {
      console.error('[app://] serve failed:', error)
      return new Response('Internal error', { status: 500 })
    }
  }
}

function answerFor(folder: string, address: string): Response {
  const path = decodeURIComponent(new URL(address).pathname)
  const asked = join(folder, path.endsWith('/') ? `${path}index.html` : path)
  if (!insideDir(folder, asked)) return new Response('Forbidden', { status: 403 })
  const isFile = existsSync(asked) && statSync(asked).isFile()
  const file = [isFile ? asked : join(asked, 'index.html'), join(folder, 'app', 'index.html')].find(existsSync)
  if (!file) return new Response('Not found', { status: 404 })
  const type = TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
  const policy = type === HTML && { 'content-security-policy': APP_CSP }
  return new Response(readFileSync(file), { headers: { 'content-type': type, ...policy } })
}

const HTML = 'text/html; charset=utf-8'
const SCRIPT = 'text/javascript; charset=utf-8'
const JSON_TEXT = 'application/json; charset=utf-8'
const TYPES: Record<string, string> = {
  '.html': HTML,
  '.js': SCRIPT,
  '.mjs': SCRIPT,
  '.css': 'text/css; charset=utf-8',
  '.json': JSON_TEXT,
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.txt': 'text/plain; charset=utf-8',
  '.map': JSON_TEXT,
}
