import { join } from 'node:path'
import { eventList } from '../../base/event-list.ts'
import { readFields } from '../../base/json-file.ts'
import { fieldsOf, words } from '../../base/json-of.ts'
import { privateDir, writePrivate } from '../../base/replace-file.ts'
import { isRecent } from '../../base/times.ts'
import { getBaseDataDir } from '../../install/base-data-folder.ts'
import { fetchFromCloud } from './ask-cloud.ts'
import { clientHeaders, clientSurface, clientVersion } from './client-identity.ts'
import { keptOrigins } from './origins.ts'

const ASK_TIMEOUT_MS = 8000
const FLOOR_CHECK_INTERVAL_MS = 5 * 60_000
const FLOOR_STALE_OK_MS = 7 * 24 * 60 * 60_000

/** The cloud takes no client older than this any more. */
type UpdateRequired = {
  surface: string
  current: string
  minimum: string
  message: string
  how: string
  at: number
}

type FloorRefusal = { ok: false; error: string; code: 'update_required' }

/** What the cloud says of its minimum; a client at or above it may go on. */
type FloorAnswer = { minimum?: string | undefined; message?: string | undefined; how?: string | undefined }

let state: UpdateRequired | null = null
let lastCheck = Number.NEGATIVE_INFINITY
const listeners = eventList<[UpdateRequired]>()

/** What stops an operation that would sync while this client is too old; null when it may go on. */
export async function floorRefusal(): Promise<FloorRefusal | null> {
  const required = state ?? (await checkClientFloor())
  return required && { ok: false, error: `${required.message} ${required.how}`, code: 'update_required' }
}

export function updateRequired(): UpdateRequired | null {
  return state
}

/** Tells the state at once when there is one, and each new minimum after that. */
export function onUpdateRequired(listener: (state: UpdateRequired) => void): () => void {
  const remove = listeners.on(listener)
  if (state) listener(state)
  return remove
}

/** Asks for the minimum version, at most every 5 minutes; an answer kept on disk spares the wait. */
export async function checkClientFloor(now = Date.now()): Promise<UpdateRequired | null> {
  if (state) return state
  if (isRecent(lastCheck, FLOOR_CHECK_INTERVAL_MS, now)) return null
  lastCheck = now
  const kept = keptAnswer()
  const age = kept ? now - kept.at : Number.NaN
  if (kept && age >= 0 && age < FLOOR_CHECK_INTERVAL_MS) return floorAnswer(kept)
  const asked = askForFloor()
  return kept && age >= 0 && age < FLOOR_STALE_OK_MS ? floorAnswer(kept) : asked
}

/** Whether an answer of the cloud refuses this version; what it says is noted. */
export async function refusedByFloor(answer: Response): Promise<boolean> {
  if (answer.status !== 426) return false
  const body = fieldsOf(await answer.text().catch(() => ''))
  const minimum = body.minimum ?? answer.headers.get('x-velloran-min-client') ?? ''
  noteUpdateRequired({ ...body, minimum: String(minimum) })
  return true
}

/** -1, 0 or 1 as the first version is below, equal to or above the second; pre-releases count as their release. */
export function compareVersions(first: string, second: string): number {
  const [a, b] = [numbersOf(first), numbersOf(second)]
  for (let i = 0; i < 3; i++) {
    const difference = Math.sign((a[i] ?? 0) - (b[i] ?? 0))
    if (difference !== 0) return difference
  }
  return 0
}

function numbersOf(version: string): number[] {
  const [release = ''] = version.split(/[-+]/)
  return release.split('.').map(piece => Number.parseInt(piece, 10) || 0)
}

async function askForFloor(): Promise<UpdateRequired | null> {
  try {
    const answer = await fetchFromCloud(`${keptOrigins().auth}/api/client/floor`, {
      headers: clientHeaders(),
      signal: AbortSignal.timeout(ASK_TIMEOUT_MS),
    })
    if (!answer.ok) return null
    const floor = floorIn(JSON.parse(await answer.text()) ?? {})
    keepAnswer(floor)
    return floorAnswer(floor)
  } catch {
    return null
  }
}

function floorAnswer(floor: FloorAnswer): UpdateRequired | null {
  if (!floor.minimum || compareVersions(clientVersion(), floor.minimum) >= 0) return null
  return noteUpdateRequired(floor)
}

function noteUpdateRequired(given: Record<string, unknown>): UpdateRequired {
  const minimum = String(given.minimum ?? '')
  const surface = words(given.surface) ?? clientSurface()
  const news = state?.minimum !== minimum
  state = {
    surface,
    current: words(given.current) ?? clientVersion(),
    minimum,
    message:
      words(given.message) ??
      `Velloran needs a quick update before it can sync again (version ${minimum} or newer). Your files and history are safe; syncing pauses until you restart with the new version.`,
    how: words(given.how) ?? howToUpdate(surface),
    at: Date.now(),
  }
  if (news) listeners.tell(state)
  return state
}

function howToUpdate(surface: string): string {
  const command = 'Update it: npm i -g @velloranfiles/cli@latest  (or bun add -g @velloranfiles/cli@latest)'
  if (surface === 'mcp') return `${command}, then restart your MCP client.`
  if (surface === 'cli') return `${command}.`
  return surface === 'web' ? 'Reload the page.' : 'Restart Velloran to update.'
}

/** Where the last answer is kept, for this site, surface and version; null when the folder cannot be made. */
export function keptFloorPath(): string | null {
  const folder = join(getBaseDataDir(), 'client-floor')
  try {
    privateDir(folder)
  } catch {
    return null
  }
  const name = [keptOrigins().auth, clientSurface(), clientVersion()].join('-').replace(/[^A-Za-z0-9]/g, '_')
  return join(folder, `${name}.json`)
}

function keptAnswer(): (FloorAnswer & { at: number }) | null {
  const kept = readFields(keptFloorPath() ?? '')
  return typeof kept.at === 'number' ? { ...floorIn(kept), at: kept.at } : null
}

function keepAnswer({ minimum = null, message = null, how = null }: { [K in keyof FloorAnswer]: unknown }): void {
  try {
    const path = keptFloorPath()
    if (path) writePrivate(path, JSON.stringify({ at: Date.now(), minimum, message, how }))
  } catch {}
}

function floorIn(answer: Record<string, unknown>): FloorAnswer {
  return { minimum: words(answer.minimum), message: words(answer.message), how: words(answer.how) }
}

export function resetForTests(): void {
  state = null
  lastCheck = Number.NEGATIVE_INFINITY
}
