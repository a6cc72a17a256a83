import { resolve } from 'node:path'
import { refused } from '../../../base/refused.ts'
import { shellWord } from '../../../base/shell-word.ts'
import { fmtSize } from '../../../base/sizes.ts'
import { firstFew } from '../../../base/texts.ts'
import type { DownloadRefused } from '../../downloads/download-limit.ts'
import { headWeight } from '../../downloads/download-weight.ts'
import { freeBytesFor } from '../../engine/free-space.ts'
import { hasDot, repoIdAt } from '../../engine/vault-paths.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { noSaveWords, saveSignature } from '../../history/save-named.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { type SetAsideRun, setAsideWords } from '../files/set-aside.ts'
import { changeView } from '../view/change-view.ts'
import { getPaths } from '../view/get-paths.ts'
import { syncNow } from './pull.ts'

export type TakeRequest =
  { kind: 'latest' } | { kind: 'save'; revision: string } | { kind: 'folders' | 'files'; paths: string[] }

type Taken =
  | { ok: true; written: number; bytes: number; setAside?: SetAsideRun; note?: string; keptNeverShare?: string[] }
  | Refused

type Refused = DownloadRefused & { keptNeverShare?: string[] }

/** Brings files down into a copy that holds none, or not all: one save whole, or chosen folders and files. */
export async function takeDownload(given: string, request: TakeRequest, yes = false): Promise<Taken> {
  const folder = resolve(given)
  if (!hasDot(folder)) return refused('that folder is not a project copy')
  if (request.kind === 'folders' || request.kind === 'files') return takePaths(folder, request, yes)
  if (!isPublished(folder)) return refused('this copy is not in the cloud: there is nothing more to download')
  const revision = request.kind === 'save' ? await saveSignature(folder, request.revision) : undefined
  if (request.kind === 'save' && !revision) return refused(noSaveWords(folder, request.revision))
  const pulled = await syncNow(folder, { yes, ...(revision && { revision }) })
  const kept = pulled.keptNeverShare ? { keptNeverShare: pulled.keptNeverShare } : {}
  const otherwise = revision
    ? 'the copy could not be brought to that save'
    : "the line's newest save could not be read: try again"
  if (!pulled.ok) return { ...withSizes(pulled, otherwise), ...kept }
  const widened = await changeView(folder, [], { yes })
  if (!widened.ok) return { ...withSizes(widened, "the copy's view could not be widened"), ...kept }
  const { written = 0, bytes = 0, setAside } = widened
  const aside = setAside && setAside.files.length > 0 ? setAside : undefined
  const notes = [await deletedWords(folder), aside && setAsideWords(aside), widened.note].filter(Boolean)
  return { ok: true, written, bytes, setAside: aside, note: notes.join('; ') || undefined, ...kept }
}

async function takePaths(
  folder: string,
  { kind, paths }: { kind: 'folders' | 'files'; paths: string[] },
  yes: boolean,
): Promise<Taken> {
  const named = paths.map(path => pathInProject(path.trim())).filter(path => path !== '')
  if (named.length === 0) return refused(`which ${kind}? name them`)
  const got = await getPaths(folder, named, yes)
  return got.ok && named.every(path => got.missing.includes(path)) ? refused(got.note ?? '') : got
}

type Failure = { error?: string; code?: string; bytes?: number; limit?: number | null; free?: number | null }

function withSizes({ error, code, bytes, limit = null, free = null }: Failure, otherwise: string): Refused {
  return {
    ok: false,
    error: error || otherwise,
    code,
    ...(bytes === undefined ? {} : { bytes, limit, free }),
  }
}

/** Files that the person deleted in the copy stay deleted. */
async function deletedWords(folder: string): Promise<string | null> {
  const status = await projectStatusQuiet(folder)
  const deleted = status.ok ? status.files.filter(({ change }) => change === 'D').map(({ rel }) => rel) : []
  if (deleted.length === 0) return null
  const [was, it] = deleted.length === 1 ? ['was', 'it'] : ['were', 'them']
  return `${firstFew(deleted)} ${was} deleted here and left deleted: save the deletion, or restore ${it} (\`quarn restore <project> <path>\`)`
}

type Holdings = { ok: boolean; none: boolean; toGet: number | null; free: number | null; error?: string }

/** Whether a copy holds no file yet, and how much there is to get. */
export async function copyHolds(given: string): Promise<Holdings> {
  const folder = resolve(given)
  if (!hasDot(folder)) {
    return { ok: false, none: false, toGet: null, free: null, error: 'that folder is not a project copy' }
  }
  const repository = repoIdAt(folder)
  const view = viewRulesOf(folder)
  const free = await freeBytesFor(folder)
  const none = view.ok && view.mode === 'keep' && !view.entries.some(({ inView }) => inView)
  if (!repository || !isPublished(folder) || !none) return { ok: true, none: false, toGet: null, free }
  return { ok: true, none: true, toGet: (await headWeight(repository))?.bytes ?? null, free }
}

/** How to bring the files of a copy down that holds only its history and file list. */
export function accessWords(project: string, bytes: number | null): string {
  const name = shellWord(project)
  const toGet = bytes === null ? '' : ` (${fmtSize(bytes)} to get)`
  return `its history and file list are here and no file was downloaded yet${toGet}: \`quarn pull ${name} --all\` brings every file of the newest save, \`quarn pull ${name} --folders <a,b>\` or \`--files <x,y>\` only those, \`quarn pull ${name} <save> --all\` one save whole`
}
