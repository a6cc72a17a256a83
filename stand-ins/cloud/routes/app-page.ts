import { existsSync, readFileSync, statSync } from 'node:fs'
import { extname, join, resolve, sep } from 'node:path'
import { type Answer, refuse } from '../http/answer.ts'
import { open, type Route } from '../http/routes.ts'

/** The page of Velloran's window, for an install that lacks its own copy. */
export const appPage: Route[] = [
  // Its files are named beside the address, which must end as a folder's.
  open('site', 'GET', '/app', () => ({ status: 302, headers: { location: '/app/' } })),
  open('site', 'GET', '/app/*', (_, ask) => file(ask.params.rest || 'index.html')),
]

/** Where the build puts it: beside this program. */
const FOLDER = resolve(import.meta.dirname, '..', 'page', 'app')
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.woff2': 'font/woff2',
}
const POLICY =
  "default-src 'self'; img-src 'self' data: http://127.0.0.1:*; media-src http://127.0.0.1:*; style-src 'self' 'unsafe-inline'; object-src 'none'; base-uri 'none'; frame-ancestors 'none'"

function file(path: string): Answer {
  const place = join(FOLDER, path)
  const isThere = place.startsWith(FOLDER + sep) && existsSync(place) && statSync(place).isFile()
  if (!isThere) return refuse(404, 'not_found', 'the page has no such file')
  const type = TYPES[extname(place)] ?? 'text/plain; charset=utf-8'
  const headers = { 'content-type': type, 'content-security-policy': POLICY, 'cache-control': 'no-cache' }
  return { status: 200, headers, bytes: [readFileSync(place)] }
}
