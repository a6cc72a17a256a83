import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Command } from 'commander'
import { statAt } from '../../src/base/files-and-folders.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import { firstFew } from '../../src/base/texts.ts'
import { liveSwaps } from '../../src/vault/copy/clashes/beside/swaps-record.ts'
import { isErasedAt } from '../../src/vault/copy/files/file-at.ts'
import { pathKinds } from '../../src/vault/copy/files/file-hashes.ts'
import { goneBackTold } from '../../src/vault/copy/standing/gone-back.ts'
import type { Position } from '../../src/vault/engine/history-records.ts'
import { nameAt } from '../../src/vault/history/files-at-saves/file-history.ts'
import { lastSaveWith } from '../../src/vault/history/files-at-saves/file-in-save.ts'
import { notOnThisDisk } from '../../src/vault/history/not-on-this-disk.ts'
import {
  getPaths,
  projectStatus,
  restoreAsSave,
  restoreFile,
  restoreFolder,
  restoreFromVault,
  restoreLastSaved,
  restoreVersion,
  setAsideWords,
  vaultPosition,
} from '../../src/vault/index.ts'
import { isPublished, projectOf, projectsNow } from '../../src/vault/projects/projects-file.ts'
import { isWithin } from '../../src/vault/rules/path-in-project.ts'
import { advise, adviseOn, answer, count, refuse, refuseCall, shown } from '../answer.ts'
import { keptWords, notTakenWords } from '../left-out-words.ts'
import { isFolder } from '../path-named.ts'
import { type Asked, callFor, inProjectAt, ONE_SAVE, projectPaths, saveAsked, savedPath } from '../project-named.ts'

type Options = { save?: string; reset?: true }

export function restore(command: Command): void {
  command
    .usage('[project] [path] [save] [options]')
    .argument('[words...]')
    .option('--save <save>', 'without a path: every file as it was at this save, as a new save')
    .option('--reset', 'with --save: move this copy to that save instead, and make no new one')
    .addHelpText(
      'after',
      `
A file as at an earlier save, and with --save the whole project, comes back as a new save, which is sent at once when
the project is in the cloud; a folder waits for your own save. Without a path and a save, a cloud copy that was deleted
comes back.

Examples:
  quarn restore drawings              the file or folder as it was at the last save
  quarn restore plans notes.txt 1     as it was at save 1
  quarn restore notes.txt tuesday     as it was at the end of that day, or at "2027-01-31 14:05"
  quarn restore notes.txt draft       as it is on the branch draft
  quarn restore plans --save 1        the whole project`,
    )
    .action((words: string[], { save, reset }: Options) =>
      inProjectAt(words, async asked => {
        if (asked.rest.length > (save ? 1 : 2)) return refuseCall(ONE_SAVE)
        if (reset && (!save || asked.rest.length > 0)) return refuseCall('--reset goes with --save, without a path')
        const [path] = projectPaths(asked, asked.rest.slice(0, 1))
        const named = save ?? asked.rest[1]
        if (path === undefined && named === undefined) return restoreCloudCopy(asked)
        const signature = await saveAsked(asked, 'restore', named)
        if (!signature) return
        if (path !== undefined) {
          const spelled = await savedPath(asked, asked.rest[0]!, signature)
          await restorePath(asked, spelled, signature)
        } else if (reset) await moveTo(asked, signature)
        else await restoreAll(asked, signature)
      }),
    )
}

async function restoreCloudCopy(asked: Asked): Promise<void> {
  const back = await restoreFromVault(asked.root)
  answer(back, done => [
    `the cloud copy of ${shown(asked.project.name)} is back, with its history`,
    done.publicLink ? `anyone can open it again with ${done.url}` : undefined,
  ])
  if (back.ok && 'error' in back) advise(`its link is not served yet: ${back.error}`)
  if (!back.ok && !asked.project.cloudDeletedAt) advise('  for files, name one: quarn restore <path> [save]')
  adviseOn(back, asked)
}

/** Puts a file or a folder back as it was at a save. */
async function restorePath(asked: Asked, path: string, save: string): Promise<void> {
  const { root } = asked
  const isCurrent = (await vaultPosition(root))?.revision.toLowerCase() === save.toLowerCase()
  if (!(await isFolder(root, path))) return restoreOne(asked, path, save)
  if (isCurrent) return undoChanges(asked, path)
  const taken = await restoreFolder(root, path, save)
  const { length } = taken.taken ?? []
  const notTaken = notTakenWords(taken)
  const none = notTaken.some(Boolean) ? undefined : `nothing in ${shown(path)} differs from that save`
  answer(taken, () =>
    length > 0
      ? `${count(length, 'file')} of ${shown(path)} as at that save: \`${callFor(asked, 'commit')}\` saves them`
      : none,
  )
  if (taken.setAside) advise(setAsideWords(taken.setAside))
  advise(notTaken)
  adviseOn(taken, asked)
}

async function restoreOne(asked: Asked, path: string, save: string): Promise<void> {
  const before = await vaultPosition(asked.root)
  const restored = await restoreFile(asked.root, path, save)
  const now = restored.ok ? await vaultPosition(asked.root) : before
  const isSaved = now?.revision !== before?.revision
  answer(restored, () => `${shown(path)} is as at that save again${isSaved ? savedWords(asked.root, now) : ''}`)
  if ('setAside' in restored && restored.setAside) advise(setAsideWords(restored.setAside))
  if ('aside' in restored) advise(restored.aside)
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
  const isMeant = (path: string) => folder === '.' || isWithin(path, folder)
  const gone = status.files.flatMap(({ rel, change, from }) => (change === 'D' ? [rel] : (from ?? []))).filter(isMeant)
  const taken = gone.find(path => statAt(join(root, path))?.isDirectory())
  if (taken) return refuse(`${shown(taken)} is a folder now: move it away, then restore the file`)
  // A folder that is missing without having been deleted.
  if (gone.length === 0 && !existsSync(join(root, folder)))
    return refuse(`${shown(folder)} is outside what this copy keeps: ${takesIn(asked, folder)}`)
  const got = gone.length > 0 ? await getPaths(root, highestMissing(root, gone)) : undefined
  if (got && !got.ok) return answer(got, () => [])
  const edited = status.files.filter(({ rel, change, from }) => change === 'M' && from === undefined && isMeant(rel))
  // Another version that is shown here is no edit.
  const { paths } = liveSwaps(root)
  const changed = edited.flatMap(({ rel }) => (paths[rel]?.at ? [] : [rel]))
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

async function restoreAll(asked: Asked, signature: string): Promise<void> {
  const restored = await restoreAsSave(asked.root, signature)
  answer(restored, ({ files, erased, noRoom, outside, saved, number, pushed }) => {
    if (!saved && files.length > 0) return `${count(files.length, 'file')} as at that save again, but in no new save`
    if (!saved) return erased || noRoom || outside ? 'nothing was restored' : 'nothing differs from that save'
    const save = number ? `#${number}` : signature.slice(0, 12)
    return `${count(files.length, 'file')} as at save ${save} again, as a new save${pushed ? ', and sent' : ''}`
  })
  if ('aside' in restored) advise(restored.aside)
  if (restored.ok) advise([...notTakenWords(restored), outsideWords(asked, restored.outside), keptWords(restored)])
  adviseOn(restored, asked)
  // What a person deleted since the last save is no difference between saves.
  const status = restored.ok ? await projectStatus(asked.root) : undefined
  const gone = status?.ok ? status.files.filter(({ change }) => change === 'D').length : 0
  if (gone === 0) return
  const back = `quarn restore ${shellWord(asked.root)} .`
  advise(`${count(gone, 'file')} that you deleted and did not save so: \`${back}\` brings them back`)
}

/** Everybody gets the new save, and to them the project is then as at that save only in part. */
function outsideWords({ project }: Asked, outside: string[] = []): string | undefined {
  if (outside.length === 0) return undefined
  const whole = `quarn sparse-checkout ${shellWord(project.name)} --mode whole`
  return `not as at that save, since this copy does not take them in: ${firstFew(outside.map(shown))} (\`${whole}\` first restores all)`
}

async function moveTo(asked: Asked, signature: string): Promise<void> {
  const before = await vaultPosition(asked.root)
  const moved = await restoreVersion(asked.root, signature)
  answer(moved, () => 'the files are as at that save now')
  if ('setAside' in moved && moved.setAside) advise(setAsideWords(moved.setAside))
  if (moved.ok) {
    advise([moved.aside, keptWords(moved), await notOnThisDisk(asked.root)])
    advise(await goneBackTold(asked.root, asked.project.name, before?.branchName))
  }
  adviseOn(moved, asked)
}
