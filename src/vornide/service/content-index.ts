import type { Answer } from './pipe.ts'
import { isVornideReady, vornideSend } from './request-pipe.ts'

/** The index of what stands in files. What follows `ngramCount` is the service's own, as it tells it. */
type HobnarlStatus = {
  state: string
  fileCount: number
  ngramCount: number
  memoryMB?: { privateBytes?: number; workingSet?: number }
  catchingUp?: boolean
  [told: string]: unknown
}

const TOLD = [
  'memoryMB',
  'buildPhase',
  'buildProgress',
  'buildTotal',
  'buildProgressBp',
  'layoutMergeDone',
  'layoutMergeTotal',
  'catchupEventsApplied',
  'catchupProgressPct',
  'engineVersion',
  'engineCommit',
  'engineDirty',
  'engineBuiltAt',
]
const EMPTY = ['uninitialized', 'no_index', 'failed']

export async function getHobnarlStatus(): Promise<HobnarlStatus> {
  if (!isVornideReady()) return { state: 'not_ready', fileCount: 0, ngramCount: 0 }
  const answer = unrefused(await vornideSend({ cmd: 'hobnarl_status' }))
  const state = typeof answer.state === 'string' ? answer.state : 'unavailable'
  const status = {
    ...Object.fromEntries(TOLD.filter(name => name in answer).map(name => [name, answer[name]])),
    state: EMPTY.includes(state) ? 'empty' : state,
    fileCount: Number(answer.fileCount) || 0,
    ngramCount: Number(answer.ngramCount) || 0,
    catchingUp: answer.catchingUp === true,
  }
  console.log(`[HN-status] ${statusWords(answer, status.state)}`)
  return status
}

export async function buildHobnarlIndex() {
  const answer = unrefused(await vornideSend({ cmd: 'hobnarl_build' }, 30_000))
  const { status = 'ok', filesTotal, fileCount, ngramCount, totalMs } = answer
  return { status, filesTotal, fileCount, ngramCount, buildTimeMs: totalMs }
}

/** Whether searching in files is installed, as the service puts it. */
export async function getContentState(): Promise<Answer> {
  const answer = await vornideSend({ cmd: 'content_state' }, 8000).catch(() => undefined)
  return typeof answer?.state === 'string' ? answer : { state: 'unavailable' }
}

export async function installContentIndex(): Promise<string> {
  return String(unrefused(await vornideSend({ cmd: 'content_install' }, 30_000)).status ?? 'installing')
}

export async function removeContentIndex(): Promise<{ status: string; retryAfterMs?: unknown }> {
  const answer = unrefused(await vornideSend({ cmd: 'content_remove' }, 30_000))
  return { status: String(answer.status ?? 'removed'), retryAfterMs: answer.retryAfterMs }
}

function unrefused(answer: Answer): Answer {
  if (answer.error) throw new Error(String(answer.error))
  return answer
}

function statusWords(told: Answer, state: string): string {
  const merging = told.buildPhase === 'layout' && Number(told.layoutMergeTotal) > 0
  const merge = merging ? ` merge=${told.layoutMergeDone}/${told.layoutMergeTotal}` : ''
  const build = `phase=${told.buildPhase} progress=${told.buildProgress}/${told.buildTotal}${merge}`
  const caught = told.catchingUp ? ` catching_up=${told.catchupProgressPct}% events=${told.catchupEventsApplied}` : ''
  const commit = `${told.engineCommit}${told.engineDirty ? '-dirty' : ''}`
  const engine = told.engineVersion ? ` engine=v${told.engineVersion}@${commit} (${told.engineBuiltAt})` : ''
  return `state=${state} ${build} files=${told.fileCount} ngrams=${told.ngramCount}${caught}${engine}`
}
