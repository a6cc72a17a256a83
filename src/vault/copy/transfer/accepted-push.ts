import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isHash } from '../../../base/ids.ts'
import { asFields, fieldsOf, textsIn } from '../../../base/json-of.ts'
import { readableText } from '../../../base/readable-text.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { vaultHost } from '../../../install/vault-host.ts'
import { type BellMessage, openDoorbell, projectBell } from '../../cloud/bell-connection.ts'
import type { VaultAnswer } from '../../cloud/vault-requests.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'
import { kelm } from '../../engine/kelm.ts'
import { kelmRows } from '../../engine/output/output-lines.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { readPosition } from '../../history/position.ts'
import type { PushVerdict } from '../../projects/project-record.ts'
import { changeProject, projectOf, projectsNow } from '../../projects/projects-file.ts'
import { markPendingVerdict, QUEUED_WAIT_MS, tellPushVerdict, VERDICT_WAIT_MS } from '../../projects/push-records.ts'
import { publishedId } from '../../projects/repo-id.ts'
import { readServiceFile, serviceAlive } from '../../service-calls/ask-service.ts'
import { projectSince } from '../../team/since.ts'

const MARK = '.quarn/velloran-accepted'
const PENDING_GIVE_UP_MS = 600_000

/** Notes that the vault took this copy's push and has not merged it yet. Syncs only fast-forward meanwhile. */
export function markPending(root: string, save: string | null): void {
  try {
    replaceFile(join(root, MARK), `${Date.now()} ${save ?? ''}\n`)
  } catch {}
}

export function pendingMarked(root: string): boolean {
  return existsSync(join(root, MARK))
}

export function pendingRevision(root: string): string | null {
  return markOf(root)?.save ?? null
}

export function clearPending(root: string): void {
  try {
    rmSync(join(root, MARK), { force: true })
  } catch {}
}

/** Whether the accepted save is on the vault's branch by now. A mark of more than ten minutes is given up. */
export async function pendingLanded(root: string): Promise<boolean> {
  const mark = markOf(root)
  if (!mark || (mark.at !== 0 && Date.now() - mark.at > PENDING_GIVE_UP_MS)) return true
  if (!mark.save) return false
  const run = await kelm(root, ['--json', 'history', '512', '--remote'])
  const rows = kelmRows<{ revision?: unknown; parent?: unknown }>(run.out, 'revisionHistoryEntry')
  return rows.some(({ revision, parent }) => [revision, parent].flat().includes(mark.save))
}

function markOf(root: string): { at: number; save: string | null } | null {
  // A full disk or a power cut leaves one that says nothing, which must not hold back every later sync.
  const mark = /^(\d+)(?: ([0-9a-f]{64}))?$/.exec(readableText(join(root, MARK))?.trim() ?? '')
  return mark && { at: Number(mark[1]), save: mark[2] ?? null }
}

/** The vault shortens the saves it names; a shorter start could mean another save. */
const PREFIX_LEAST = 12
const LOOK_EVERY_MS = 15_000
/** How long after a save was named as clashing the message with its paths may still come. */
const PATHS_WAIT_MS = 5000

/** Hears the vault's verdict on an accepted push in a message of a project's notification socket. */
export function noteVerdictRing(root: string, ring: BellMessage): void {
  const record = projectOf(projectsNow(), root)
  const save = (record?.pendingVerdict?.save ?? record?.lastVerdict?.save ?? '').toLowerCase()
  if (!record || !isHash(save)) return
  const known = record.lastVerdict?.save === save ? record.lastVerdict : undefined
  const heard = verdictIn(ring, save, known)
  if (!heard) return

  const paths = heard.paths ?? []
  const news = !known || known.verdict !== heard.verdict || paths.length > (known.paths?.length ?? 0)
  const verdict: PushVerdict = news ? { save, ...heard, at: Date.now(), cliTold: false } : known
  if (news)
    changeProject(root, changed => {
      changed.lastVerdict = verdict
      if (changed.pendingVerdict?.save.toLowerCase() === save) delete changed.pendingVerdict
    })
  tellPushVerdict(root, verdict)
}

type Heard = Pick<PushVerdict, 'verdict' | 'paths'>

function verdictIn(ring: BellMessage, save: string, known: PushVerdict | undefined): Heard | undefined {
  if (ring.kind === 'superposed' && String(ring.save).toLowerCase() === save)
    return { verdict: 'superposed', paths: textsIn(ring.paths) }
  if (ring.kind !== 'head') return undefined
  if (namesSave(ring.superposed, save)) return { verdict: 'superposed', paths: known?.paths ?? [] }
  return namesSave(ring.saves, save) ? { verdict: 'merged' } : undefined
}

/** Whether a message's list of saves, or of their beginnings, names this one. */
function namesSave(list: unknown, save: string): boolean {
  return textsIn(list).some(name => name.length >= PREFIX_LEAST && save.startsWith(name.toLowerCase()))
}

type VerdictWait = Verdict & { waitedMs: number }

type Verdict = {
  verdict: 'merged' | 'superposed' | 'waiting'
  /** The vault's newest save, when known. */
  head?: string
  /** The files kept side by side. */
  paths?: string[]
}

/** Waits until the vault tells what became of an accepted push. */
export async function waitForVerdict(
  root: string,
  save: string,
  waitMs = 600_000,
  signal?: AbortSignal,
): Promise<VerdictWait> {
  const startedAt = Date.now()
  const repository = repoIdAt(root)
  const wanted = save.toLowerCase()
  if (!repository || !isHash(wanted) || signal?.aborted) return { verdict: 'waiting', waitedMs: 0 }
  const verdict = await firstVerdict(root, repository, wanted, waitMs, signal)
  const pending = projectOf(projectsNow(), root)?.pendingVerdict
  if (verdict.verdict !== 'waiting' && pending?.save.toLowerCase() === wanted) markPendingVerdict(root, null)
  return { ...verdict, waitedMs: Date.now() - startedAt }
}

function firstVerdict(
  root: string,
  repository: string,
  save: string,
  waitMs: number,
  signal: AbortSignal | undefined,
): Promise<Verdict> {
  return new Promise(resolve => {
    let ended = false
    let head: string | undefined
    const end = (verdict: Verdict) => {
      if (ended) return
      ended = true
      clearInterval(looks)
      clearTimeout(limit)
      signal?.removeEventListener('abort', giveUp)
      bell.close()
      resolve(verdict)
    }
    const giveUp = () => end({ verdict: 'waiting' })
    const look = async () => {
      const verdict = await verdictInFeed(root, save)
      if (verdict) end(verdict)
    }
    const hear = (ring: BellMessage) => {
      const named = typeof ring.head === 'string' ? ring.head : undefined
      if (ring.kind === 'superposed' && String(ring.save).toLowerCase() === save)
        end(withHead({ verdict: 'superposed', paths: textsIn(ring.paths) }, head ?? named))
      else if (ring.kind === 'head' && namesSave(ring.superposed, save)) {
        head = named
        clearTimeout(limit)
        limit = setTimeout(() => end(withHead({ verdict: 'superposed', paths: [] }, head)), PATHS_WAIT_MS)
      } else if (ring.kind === 'head' && (named?.toLowerCase() === save || namesSave(ring.saves, save)))
        end(withHead({ verdict: 'merged' }, named))
    }

    let limit = setTimeout(giveUp, waitMs)
    const looks = setInterval(look, LOOK_EVERY_MS)
    signal?.addEventListener('abort', giveUp, { once: true })
    const bell = openDoorbell({
      ...projectBell(repository),
      wanted: () => !ended,
      onOpen: () => void look(),
      onMessage: hear,
    })
  })
}

/** The verdict as the project's news tell it, once the save is among them. */
async function verdictInFeed(root: string, save: string): Promise<Verdict | undefined> {
  const news = await projectSince(root).catch(() => null)
  if (!news?.ok) return undefined
  const { saves, now, since } = news
  const landed =
    now.revision === save ||
    saves.some(({ signature }) => signature === save) ||
    (since.revision === save && saves.length > 0)
  if (!landed) return undefined
  const paths = news.superpositions.opened
  return withHead(paths.length > 0 ? { verdict: 'superposed', paths } : { verdict: 'merged' }, now.revision)
}

function withHead(verdict: Verdict, head: string | undefined): Verdict {
  return head ? { ...verdict, head } : verdict
}

const QUEUE_POLL_MS = 100
const LANDED_POLL_MS = 1000

let servicePushing: ((root: string) => boolean) | undefined

/** The background service tells, in its own process, whether it is pushing a project. */
export function joinServicePushing(test: (root: string) => boolean): void {
  servicePushing = test
}

/** Before an operation moves a copy's history: waits for the copy's own push, first to be made, then to land. */
export async function awaitOurPush(root: string): Promise<void> {
  const pushing = servicePushing ?? queuedWithService
  for (const deadline = Date.now() + QUEUED_WAIT_MS; pushing(root) && Date.now() < deadline; ) await wait(QUEUE_POLL_MS)

  const pending = projectOf(projectsNow(), root)?.pendingVerdict
  if (!pending) return
  const left = pending.at + VERDICT_WAIT_MS - Date.now()
  const repository = publishedId(root)
  const branch = left > 0 && repository ? (await readPosition(root))?.branchId : undefined
  if (repository && branch) await landedOrJudged(root, repository, branch, pending.save, left)
  markPendingVerdict(root, null)
}

function queuedWithService(root: string): boolean {
  const record = projectOf(projectsNow(), root)
  if (record?.lastPush?.state !== 'queued' || record.unpushedAt === undefined) return false
  // One that was killed leaves the push to its successor.
  const service = readServiceFile(vaultHost().userDataDir())
  return service !== null && serviceAlive(service)
}

async function landedOrJudged(
  root: string,
  repository: string,
  branch: string,
  save: string,
  left: number,
): Promise<void> {
  const stop = new AbortController()
  const limit = setTimeout(() => stop.abort(), left)
  try {
    await Promise.race([
      landed(repository, branch, save.toLowerCase(), stop.signal),
      waitForVerdict(root, save, left, stop.signal),
    ])
  } finally {
    clearTimeout(limit)
    stop.abort()
  }
}

/** Ends once the vault's branch holds the save, or the vault will not say. */
async function landed(repository: string, branch: string, save: string, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    let answer: VaultAnswer
    try {
      answer = await vaultGet(repository, `history?branch=${branch}&limit=100`, signal)
    } catch {
      return
    }
    if ([401, 403, 404].includes(answer.status) || holds(answer, save)) return
    await wait(LANDED_POLL_MS, undefined, { signal }).catch(() => {})
  }
}

function holds({ status, text }: VaultAnswer, save: string): boolean {
  const { items } = fieldsOf(text)
  return (
    status === 200 &&
    Array.isArray(items) &&
    items.map(asFields).some(item => [item.signature, item.parent_other].some(id => String(id).toLowerCase() === save))
  )
}
