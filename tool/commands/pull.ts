import { resolve } from 'node:path'
import type { Command } from 'commander'
import { fmtSize } from '../../src/base/sizes.ts'
import { pathKinds } from '../../src/vault/copy/files/file-hashes.ts'
import type { PullResult } from '../../src/vault/copy/moves/pull-result.ts'
import { accessWords, type TakeRequest } from '../../src/vault/copy/moves/take-download.ts'
import { goneBackTold } from '../../src/vault/copy/standing/gone-back.ts'
import { vaultTipOf } from '../../src/vault/downloads/download-weight.ts'
import { notOnThisDisk } from '../../src/vault/history/not-on-this-disk.ts'
import { saveSignature } from '../../src/vault/history/save-named.ts'
import { copyHolds, getFiles, syncNow, takeDownload, vaultPosition } from '../../src/vault/index.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { isWithin, pathInProject } from '../../src/vault/rules/path-in-project.ts'
import { advise, adviseOn, answer, count, refuse, refuseCall, shown } from '../answer.ts'
import { keptWords, notTakenWords } from '../left-out-words.ts'
import { someOption } from '../option-values.ts'
import { type Asked, inProjectWith } from '../project-named.ts'
import { tellOfFilled } from './subprojects.ts'

type Options = {
  all?: true
  folders?: string[]
  files?: string[]
  changed?: true
  only?: string[]
  extract?: string[]
  to?: string
  yes?: true
}

export function pull(command: Command): void {
  command
    .usage('[project] [save] [options]')
    .argument('[words...]')
    .option('--all', 'every file, into a copy that holds none or only some')
    .option('--folders <a,b>', 'only these folders, into such a copy', someOption)
    .option('--files <x,y>', 'only these files, into such a copy', someOption)
    .option('--changed', 'only what the save named changed')
    .option('--only <a,b>', 'only these files and folders of the save', someOption)
    .option('--extract <a,b>', 'write these outside the project instead, which stays as it is', someOption)
    .option('--to <folder>', 'with --extract: where to')
    .option('-y, --yes', 'also more than the download limit')
    .addHelpText('after', '\nExample:\n  quarn pull plans --folders drawings,notes')
    .action((words: string[], options: Options) =>
      inProjectWith(words, async asked => {
        const [save, ...more] = asked.rest.map(word => word.replace(/^#/, ''))
        if (more.length > 0) return refuseCall(`one save at a time, not ${asked.rest.map(shown).join(' ')}`)
        const unfit = unfitOptions(save, options)
        if (unfit) return refuseCall(unfit)
        if (options.extract) return extract(asked, save, options)
        const take = takeAsked(save, options)
        await (take ? takeDown(asked, take, options.yes) : sync(asked, save, options))
      }),
    )
}

/** Options that this pull would pass over, which would then bring something else than asked. */
function unfitOptions(save: string | undefined, options: Options): string | undefined {
  const { all, folders, files, changed, only, extract, to } = options
  const ways = Object.entries({ all, folders, files, extract, [changed ? 'changed' : 'only']: changed ?? only })
  const given = ways.flatMap(([name, value]) => (value === undefined ? [] : `--${name}`))
  if (given.length > 1) return `${given.join(' or ')}: one of them at a time`
  if (to !== undefined && !extract) return '--to goes with --extract'
  if (save && (folders || files)) return `${given[0]} takes no save: with one, name them behind --only`
  return undefined
}

function takeAsked(save: string | undefined, { all, folders, files }: Options): TakeRequest | undefined {
  if (folders) return { kind: 'folders', paths: folders }
  if (files) return { kind: 'files', paths: files }
  if (!all) return undefined
  return save ? { kind: 'save', revision: save } : { kind: 'latest' }
}

async function extract({ root }: Asked, save: string | undefined, { extract = [], to }: Options): Promise<void> {
  const got = await getFiles(root, { only: extract, save, ...(to && { to: resolve(to) }) })
  answer(got, done => `${count(done.files.length, 'file')} written to ${shown(done.to)}`)
  if (got.ok && got.absent.length > 0) advise(`not in that save: ${got.absent.map(shown).join(', ')}`)
}

async function takeDown(asked: Asked, request: TakeRequest, yes?: true): Promise<void> {
  const taken = await takeDownload(asked.root, request, yes)
  answer(taken, ({ written, bytes }) => `${count(written, 'file')} brought down, ${fmtSize(bytes)}`)
  if (taken.ok) advise([taken.note, await notOnThisDisk(asked.root)])
  advise(keptWords(taken))
  adviseOn(taken, asked)
}

async function sync(asked: Asked, revision: string | undefined, { changed, only, yes }: Options): Promise<void> {
  // Part of a save names its save: without one, the newest in the cloud is meant.
  const from = revision ?? (only && (await vaultTipOf(asked.root))) ?? undefined
  const before = revision ? await vaultPosition(asked.root) : null
  const pulled = await syncNow(asked.root, { revision: from, changed, only, yes })
  const strange = pulled.ok && only && from ? await notInSave(asked.root, only, from, pulled.taken) : []
  const strangeWords = strange.length > 0 && `not in that save: ${strange.map(shown).join(', ')}`
  if (strangeWords && strange.length === only?.length) return refuse(strangeWords)
  answer(pulled, () => [pulledWords(asked, pulled, revision), pulled.waiting])
  if (strangeWords) advise(strangeWords)
  advise([...notTakenWords(pulled), keptWords(pulled), pulled.aside, ...(pulled.unfilled ?? []).map(shown)])
  adviseOn(pulled, asked)
  if (pulled.ok) advise(await notOnThisDisk(asked.root))
  if (pulled.ok) await tellOfMissingFiles(asked)
  if (pulled.ok && pulled.changed) await tellOfFilled(asked.root)
  if (pulled.ok && revision && !pulled.taken)
    advise(await goneBackTold(asked.root, asked.project.name, before?.branchName))
}

function pulledWords({ root }: Asked, { changed, taken, erased, noRoom }: PullResult, revision?: string): string {
  if (taken && taken.length > 0) return `took ${taken.map(shown).join(', ')}`
  if (taken) return erased || noRoom ? 'nothing was taken' : 'nothing of it differs from here'
  if (!changed) return 'everything is here already'
  if (revision) return `the files are as in save ${revision} now`
  return isPublished(root) ? 'up to date with the cloud now' : 'the files are as in the newest save now'
}

/** A copy without files is up to date too; its owner wonders where they are. */
async function tellOfMissingFiles({ root, project }: Asked): Promise<void> {
  const holds = await copyHolds(root)
  if (holds.none) advise(accessWords(project.name, holds.toGet))
}

/**
 * Which of these names a save has nothing of, and of which nothing was taken either, as what it lacks is taken away: a
 * slip of the pen would look like a file that doesn't differ. None when that can't be told.
 */
async function notInSave(
  root: string,
  names: readonly string[],
  save: string,
  taken: readonly string[] = [],
): Promise<string[]> {
  const signature = await saveSignature(root, save).catch(() => null)
  const paths = names.map(name => pathInProject(name))
  const held = signature ? await pathKinds(root, paths, signature) : null
  const isKnown = (path: string) => path === '.' || held?.has(path) || taken.some(file => isWithin(file, path))
  return held ? names.filter((_, at) => !isKnown(paths[at]!)) : []
}
