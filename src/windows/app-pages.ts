/*
 * Turns an address of the page into a response read from one folder. Each request is decoded,
 * joined to the folder and checked against leaving it before the disk is touched; then a file is
 * chosen, its type looked up by extension and its content read whole. Whatever throws on the way
 * ends as a 500.
 */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { extname, join } from 'node:path'
import { APP_CSP, insideDir } from '../guards/web-guard.ts'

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
  // A path that names no file is tried as a folder, then falls back to app/index.html: /notes/7
  // looks for notes/7/index.html first. So a 404 means that not even the fallback exists.
  const file = [isFile ? asked : join(asked, 'index.html'), join(folder, 'app', 'index.html')].find(existsSync)
  if (!file) return new Response('Not found', { status: 404 })
  const type = TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
  // False spreads to nothing, so types other than HTML get no policy header.
  const policy = type === HTML && { 'content-security-policy': APP_CSP }
  return new Response(readFileSync(file), { headers: { 'content-type': type, ...policy } })
}
