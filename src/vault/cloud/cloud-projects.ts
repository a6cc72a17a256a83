import { eventList } from '../../base/event-list.ts'
import { asFields, isRecord, words } from '../../base/json-of.ts'
import { within } from '../../base/time-limit.ts'
import { isRecent } from '../../base/times.ts'
import { tryLater } from './ask-cloud.ts'
import { siteAnswer } from './ask-site.ts'
import { currentShareCredential } from './credential.ts'
import { keptOrigins } from './origins.ts'

const SHARES_TIMEOUT_MS = 15_000

export type SharesEntry = {
  repositoryId?: string
  /** The project's address. */
  name?: string
  displayName?: string
  permission?: string
  updatedAt?: number
  since?: number
  bytes?: number
}

/** The site's list of the projects that an account can open. */
export type Shares = { projects?: SharesEntry[]; received?: SharesEntry[] }

/** Reads the account's cloud projects from the site; throws the words of a refusal. */
export async function fetchShares(credential: string): Promise<Shares> {
  const address = `${keptOrigins().auth}/api/me/shares`
  const { ok, status, value } = await siteAnswer(address, credential, { timeoutMs: SHARES_TIMEOUT_MS })
  // Projects that others share are named by them.
  const said = asFields(value)
  if (!ok) throw new Error(words(said.error) ?? `the site answered ${status}${tryLater(status)}`)
  return { projects: entriesIn(said.projects), received: entriesIn(said.received) }
}

const TEXTS = ['repositoryId', 'name', 'displayName', 'permission']

/** The entries of a list; odd ones among them are left out. */
function entriesIn(list: unknown): SharesEntry[] {
  const isEntry = (one: unknown) => TEXTS.every(name => typeof (asFields(one)[name] ?? '') === 'string')
  return Array.isArray(list) ? list.filter(one => isRecord(one) && isEntry(one)) : []
}

/** A cloud project without a copy on this machine. */
export type CloudProjectEntry = {
  id: string
  name: string
  slug: string
  /** Shared with this person by somebody else. */
  received: boolean
  permission: string | null
  updatedAt: number | null
  bytes: number | null
}

export function cloudOnlyOf(shares: Shares | null, idsHere: ReadonlySet<string>): CloudProjectEntry[] {
  const taken = new Set(idsHere)
  const entries: CloudProjectEntry[] = []
  for (const received of [false, true]) {
    for (const entry of (received ? shares?.received : shares?.projects) ?? []) {
      const { repositoryId: id, name: slug } = entry
      if (!id || !slug || taken.has(id)) continue
      taken.add(id)
      entries.push({
        id,
        name: (entry.displayName ?? '').trim() || friendlyOf(slug),
        slug,
        received,
        permission: received ? (entry.permission ?? 'read') : null,
        updatedAt: millisecondsOf(entry.updatedAt ?? entry.since),
        bytes: typeof entry.bytes === 'number' ? entry.bytes : null,
      })
    }
  }
  return entries.sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0))
}

/** An address without the tail that made it unique. */
export function friendlyOf(address: string): string {
  return address.replace(/-(?:[a-z0-9]{12}|[0-9a-f]{6})$/, '')
}

function millisecondsOf(time: number | undefined): number | null {
  if (!time) return null
  return time < 1e12 ? time * 1000 : time
}

/** "fresh" waits for the site, "cached" answers what is known, "none" asks nothing. */
export type ListMode = 'none' | 'fresh' | 'cached'
type ListAnswer = { body: Shares | null; at: number | null; error?: string }
type CloudLister = { get(mode?: ListMode): Promise<ListAnswer> }

type ListSource = {
  credential: () => string
  fetchShares: (credential: string) => Promise<Shares>
  ttlMs?: number
  failTtlMs?: number
  coldWaitMs?: number
  now?: () => number
  /** Told when the site's list is not as it was known. */
  changed?: () => void
}

type Last = { credential: string; body: Shares | null; at: number; error?: string }

/** Keeps the site's list for each credential, so that the projects screen need not wait for the site. */
export function cloudLister(source: ListSource): CloudLister {
  const {
    credential: credentialNow,
    ttlMs = 60_000,
    failTtlMs = 15_000,
    coldWaitMs = 3000,
    now = Date.now,
    changed,
  } = source
  let last: Last | undefined
  let reading: { credential: string; done: Promise<void> } | undefined
  let coldWaited: string | undefined

  function read(credential: string): Promise<void> {
    if (reading?.credential === credential) return reading.done
    const mine = { credential, done: readOnce(credential) }
    reading = mine
    return mine.done.finally(() => {
      if (reading === mine) reading = undefined
    })
  }

  async function readOnce(credential: string): Promise<void> {
    try {
      const body = await source.fetchShares(credential)
      if (credentialNow() !== credential) return
      const before = last?.credential === credential ? last.body : null
      last = { credential, body, at: now() }
      if (JSON.stringify(body) !== JSON.stringify(before)) changed?.()
    } catch (error) {
      if (credentialNow() !== credential) return
      const before = last?.credential === credential ? last.body : null
      last = { credential, body: before, at: now(), error: (error as Error).message.slice(0, 160) }
    }
  }

  function answer(): ListAnswer {
    if (!last || last.credential !== credentialNow()) return { body: null, at: null }
    const { body, at, error } = last
    return { body, at, ...(error === undefined ? {} : { error }) }
  }

  return {
    async get(mode = 'cached') {
      const credential = credentialNow()
      if (mode === 'none' || credential === '') return { body: null, at: null }
      if (mode === 'fresh') {
        await read(credential)
      } else if (last?.credential !== credential) {
        const done = read(credential)
        if (coldWaited !== credential) {
          coldWaited = credential
          await within(done, coldWaitMs)
        }
      } else if (now() - last.at > (last.error === undefined ? ttlMs : failTtlMs)) {
        void read(credential)
      }
      return answer()
    },
  }
}

/** Somebody was let into a project, say, while the list was asked for behind an answer that lacks it. */
export const cloudListChanged = eventList<[]>()

/** The one lister of this process. */
export const cloudList: CloudLister = cloudLister({
  credential: currentShareCredential,
  fetchShares,
  changed: cloudListChanged.tell,
})

const JUST_MS = 10_000

/** Asks anew for whoever may look for what somebody has just shared with them. What is new is told as a change. */
export async function lookForShared(): Promise<void> {
  const { at } = await cloudList.get('cached')
  if (!isRecent(at ?? 0, JUST_MS)) await cloudList.get('fresh')
}
