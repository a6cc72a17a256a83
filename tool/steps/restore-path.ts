import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { shellWord } from '../../src/base/shell-word.ts'
import { statAt } from '../../src/base/stat-at.ts'
import { isErasedAt } from '../../src/vault/copy/files/file-at.ts'
import { pathKinds } from '../../src/vault/copy/view/file-hashes.ts'
import type { Position } from '../../src/vault/engine/history-records.ts'
import { lastSaveWith } from '../../src/vault/history/files-at-saves/last-save-with.ts'
import { nameAt } from '../../src/vault/history/files-at-saves/name-at.ts'
import {
  getPaths,
  projectStatus,
  restoreFile,
  restoreLastSaved,
  setAsideWords,
  syncNow,
  vaultPosition,
} from '../../src/vault/index.ts'
import { isPublished, projectOf, projectsNow } from '../../src/vault/projects/projects-file.ts'
import { advise, answer, count, refuse, shown } from '../answers/answer.ts'
import { callFor } from '../answers/call-for.ts'
import { erasedWords } from '../answers/erased-words.ts'
import { isFolder } from '../asked/is-folder-inside.ts'
import type { Asked } from '../asked/project-named.ts'
import { adviseOn } from './refusal-advice.ts'

/** Puts a file or a folder back as it was at a save. */
export async function restorePath(asked: Asked, path: string, save: string): Promise<void> {
  const { root } = asked
  const isCurrent = (await vaultPosition(root))?.revision.toLowerCase() === save.toLowerCase()
  if (!(await isFolder(root, path))) return restoreOne(asked, path, save)
  if (isCurrent) return undoChanges(asked, path)
  const taken = await syncNow(root, { revision: save, only: [path] })
  answer(
    taken,
    () => `${count(taken.taken?.length ?? 0, 'file')} of ${shown(path)} as at that save: \`quarn commit\` saves them`,
  )
  advise(erasedWords(taken))
  adviseOn(taken, asked)
}

async function restoreOne(asked: Asked, path: string, save: string): Promise<void> {
  const before = await vaultPosition(asked.root)
  const restored = await restoreFile(asked.root, path, save)
  const now = restored.ok ? await vaultPosition(asked.root) : before
  const isSaved = now?.revision !== before?.revision
  answer(restored, () => `${shown(path)} is as at that save again${isSaved ? savedWords(asked.root, now) : ''}`)
  if ('setAside' in restored && restored.setAside) advise(setAsideWords(restored.setAside))
  if (!restored.ok && /^#?\d+$/.test(path)) {
    advise(`  the whole project as at save ${path}: ${callFor(asked, 'restore', '--save', path.replace('#', ''))}`)
  }
  const name = restored.ok ? undefined : await nameAt(asked.root, path, save)
  const isOutside = 'code' in restored && restored.code === 'out_of_view'
  if (name) advise(earlierName(asked, name, save))
  else if (isOutside) advise(`${takesIn(asked, path)}, and then it can be restored`)
  else if (!restored.ok && (await pathKinds(asked.root, [path]))?.has(path) === false) await adviseEarlier(asked, path)
  adviseOn(restored, asked)
}

function takesIn({ project }: Asked, path: string): string {
  return `\`quarn sparse-checkout ${shellWord(project.name)} add ${shellWord(path)}\` takes it in`
}

function earlierName({ project }: Asked, name: string, save: string): string {
  const how = `quarn restore ${shellWord(project.name)} ${shellWord(name)} ${save.slice(0, 12)}`
  return `it was called ${shown(name)} then: \`${how}\` brings that back beside it`
}

/** Who deleted something and saved so may not know which save still has it. */
async function adviseEarlier({ root, project }: Asked, path: string): Promise<void> {
  const earlier = await lastSaveWith(root, path)
  if (!earlier || (await isErasedAt(root, path, earlier.signature))) return
  const how = `quarn restore ${shellWord(project.name)} ${shellWord(path)} ${earlier.version}`
  advise(`save #${earlier.version} has it: \`${how}\` brings it back`)
}

function savedWords(root: string, position: Position | null): string {
  const isSent = isPublished(root) && projectOf(projectsNow(), root)?.unpushedAt === undefined
  return `, as save #${position?.revisionNumber}${isSent ? ', and sent' : ''}`
}

/** Takes back what has happened to a folder since the last save; new files stay, and moved ones where they are now. */
async function undoChanges(asked: Asked, folder: string): Promise<void> {
  const { root } = asked
  const status = await projectStatus(root)
  if (!status.ok) return answer(status, () => [])
  const isWithin = (path: string) => folder === '.' || path === folder || path.startsWith(`${folder}/`)
  const gone = status.files.flatMap(({ rel, change, from }) => (change === 'D' ? [rel] : (from ?? []))).filter(isWithin)
  const taken = gone.find(path => statAt(join(root, path))?.isDirectory())
  if (taken) return refuse(`${shown(taken)} is a folder now: move it away, then restore the file`)
  // A folder that is missing without having been deleted.
  if (gone.length === 0 && !existsSync(join(root, folder)))
    return refuse(`${shown(folder)} is outside what this copy keeps: ${takesIn(asked, folder)}`)
  const got = gone.length > 0 ? await getPaths(root, highestMissing(root, gone)) : undefined
  if (got && !got.ok) return answer(got, () => [])
  const edited = status.files.filter(({ rel, change, from }) => change === 'M' && from === undefined && isWithin(rel))
  const changed = edited.map(({ rel }) => rel)
  const restored = changed.length > 0 ? await restoreLastSaved(root, changed) : undefined
  if (restored && !restored.ok) return answer(restored, () => [])
  if (restored && 'setAside' in restored && restored.setAside) advise(setAsideWords(restored.setAside))
  const files = [...gone, ...changed]
  answer({ ok: true, files }, () =>
    files.length > 0
      ? `${count(files.length, 'file')} of ${shown(folder)} as at the last save again`
      : 'nothing there differs from the last save',
  )
}

/** The fewest paths that hold all of these: a folder that is gone as a whole comes back in one go. */
function highestMissing(root: string, gone: string[]): string[] {
  const highest = gone.map(path => {
    let top = path
    while (dirname(top) !== '.' && !existsSync(join(root, dirname(top)))) top = dirname(top)
    return top
  })
  return [...new Set(highest)]
}
