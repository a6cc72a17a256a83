import { isHash } from '../../../base/ids.ts'
import { asFields, asList, fieldsOf, textsIn } from '../../../base/json-of.ts'
import { type BellMessage, openDoorbell, projectBell } from '../../cloud/bell-connection.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { readPosition } from '../../history/position.ts'
import type { PushVerdict } from '../../projects/project-record.ts'
import { changeProject, projectOf, projectsNow } from '../../projects/projects-file.ts'
import { markPendingVerdict, tellPushVerdict } from '../../projects/push-records.ts'
import { projectSince } from '../../team/since.ts'

/** Hears the vault's verdict on an accepted push in a message of a project's notification socket. */
export function noteVerdictRing(root: string, ring: BellMessage): void {
  const record = projectOf(projectsNow(), root)
  const save = (record?.pendingVerdict?.save ?? record?.lastVerdict?.save ?? '').toLowerCase()
  if (!record || !isHash(save)) return
  const known = record.lastVerdict?.save === save ? record.lastVerdict : undefined
  const told = verdictIn(ring, save)
  if (!told) return
  const heard = told.verdict === 'merged' ? told : { ...told, paths: told.paths ?? known?.paths ?? [] }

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

/** What a message says became of a save. Which files are in two versions comes in a message of its own. */
function verdictIn(ring: BellMessage, save: string): Pick<PushVerdict, 'verdict' | 'paths'> | undefined {
  if (ring.kind === 'superposed' && String(ring.save).toLowerCase() === save)
    return { verdict: 'superposed', paths: textsIn(ring.paths) }
  if (ring.kind !== 'head') return undefined
  if (namesSave(ring.superposed, save)) return { verdict: 'superposed' }
  return namesSave(ring.saves, save) ? { verdict: 'merged' } : undefined
}

/** The vault shortens the saves it names; a shorter start could mean another save. */
const PREFIX_LEAST = 12

/** Whether a message's list of saves, or of their beginnings, names this one. */
function namesSave(list: unknown, save: string): boolean {
  return textsIn(list).some(name => name.length >= PREFIX_LEAST && save.startsWith(name.toLowerCase()))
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

type VerdictWait = Verdict & { waitedMs: number }

type Verdict = {
  verdict: 'merged' | 'superposed' | 'waiting'
  /** The vault's newest save, when known. */
  head?: string
  /** The files kept side by side. */
  paths?: string[]
}

const LOOK_EVERY_MS = 15_000

/** How long after a save was named as clashing the message with its paths may still come. */
const PATHS_WAIT_MS = 5000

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
      const isHead = ring.kind === 'head' && named?.toLowerCase() === save
      const heard = verdictIn(ring, save) ?? (isHead ? { verdict: 'merged' as const } : undefined)
      if (heard?.verdict === 'superposed' && !heard.paths) {
        head = named
        clearTimeout(limit)
        limit = setTimeout(() => end(withHead({ ...heard, paths: [] }, head)), PATHS_WAIT_MS)
      } else if (heard) end(withHead(heard, heard.paths ? (head ?? named) : named))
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
    (since.revision === save && saves.length > 0) ||
    (await isMerged(root, save))
  if (!landed) return undefined
  const paths = news.superpositions.opened
  return withHead(paths.length > 0 ? { verdict: 'superposed', paths } : { verdict: 'merged' }, now.revision)
}

/** Whether the vault has merged a save into the copy's branch: the news name the save that it made of both, not this one. */
async function isMerged(root: string, save: string): Promise<boolean> {
  const [repository, branch] = [repoIdAt(root), (await readPosition(root))?.branchId]
  if (!repository || !branch) return false
  const look = await lookForSave(repository, branch, save).catch(() => undefined)
  return look?.isThere === true
}

/** Asks the vault whether a branch's newest saves name this one, also as one that was merged. */
export async function lookForSave(
  repository: string,
  branch: string,
  save: string,
  signal?: AbortSignal,
): Promise<{ status: number; isThere: boolean }> {
  const { status, text } = await vaultGet(repository, `history?branch=${branch}&limit=100`, signal)
  const saves = status === 200 ? asList(fieldsOf(text).items).map(asFields) : []
  const names = saves.flatMap(({ signature, parent_other }) => [signature, parent_other])
  return { status, isThere: names.some(name => String(name).toLowerCase() === save) }
}

function withHead(verdict: Verdict, head: string | undefined): Verdict {
  return head ? { ...verdict, head } : verdict
}
