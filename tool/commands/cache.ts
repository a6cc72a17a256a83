import type { Command } from 'commander'
import { fmtSize, formatBytes } from '../../src/base/sizes.ts'
import { firstFew } from '../../src/base/texts.ts'
import { cacheLimits, dropPartialDownload, partialDownloads, setAsideIn, warmHistory } from '../../src/vault/index.ts'
import { answer, count, refuse, refuseCall, shown } from '../answer.ts'
import { agreed } from '../ask-person.ts'
import { wholeNumber } from '../option-values.ts'
import { folderWords, isFolder, wasSaved } from '../path-named.ts'
import { type Asked, inProject, projectPaths, refuseUnfound } from '../project-named.ts'

type Options = { drop?: string; warm?: string; saves?: number; yes?: true }

export function cache(command: Command): void {
  command
    .argument('[project]')
    .option('--drop <folder>', 'delete what is set aside there, or ALL downloads that were cut short')
    .option('-y, --yes', 'with --drop: also files of yours, without being asked')
    .option('--warm <file>', 'keep old versions of this file at hand, so that a look at them is quick')
    .option('--saves <count>', 'with --warm: as the so many newest saves have it, else 25', wholeNumber)
    .addHelpText('after', '\nExamples:\n  quarn cache --drop ALL\n  quarn cache plans --warm notes.txt')
    .action(async (project: string | undefined, { drop, warm, saves, yes }: Options) => {
      if (warm !== undefined) return inProject([project], asked => keepAtHand(asked, warm, saves))
      if (project !== undefined) return refuseCall('a project goes with --warm')
      if (drop !== undefined) {
        const { files = [] } = setAsideIn(drop) ?? {}
        const lost = `this deletes ${firstFew(files.map(shown))}, as you had changed ${files.length > 1 ? 'them' : 'it'}: maybe no save has that`
        if (files.length > 0 && !(await agreed(lost, yes))) return
        answer(await dropPartialDownload(drop), ({ dropped }) => {
          return `${fmtSize(dropped.reduce((sum, { bytes }) => sum + bytes, 0))} freed`
        })
        return
      }
      const downloads = partialDownloads()
      const limits = cacheLimits()
      answer({ ok: true, downloads, ...limits }, () => [
        ...downloads.map(({ path, bytes, kind, files = [] }) => {
          const what = kind === 'set-aside' ? `${count(files.length, 'file')} set aside` : 'a download cut short'
          return `${shown(path)}  ${fmtSize(bytes)}  ${what}`
        }),
        downloads.length === 0 ? 'nothing is set aside' : undefined,
        `old versions of files: ${formatBytes(limits.usedBytes)} of at most ${formatBytes(limits.shadowBytes)}`,
      ])
    })
}

async function keepAtHand(asked: Asked, file: string, depth: number | undefined): Promise<void> {
  const [relPath] = projectPaths(asked, [file])
  const kept = await warmHistory(asked.root, { ...(relPath && { relPath }), ...(depth && { depth }) })
  if (kept.ok && kept.warmed === 0 && relPath) {
    if (await isFolder(asked.root, relPath)) return refuse(folderWords(file))
    if (!(await wasSaved(asked.root, relPath))) return refuseUnfound(asked, `no save holds ${shown(file)}`)
  }
  answer(kept, ({ warmed, stopped }) => [
    warmed > 0 ? `${count(warmed, 'old version')} of ${shown(file)} more at hand` : `all of ${shown(file)} is at hand`,
    stopped === 'budget' ? 'no more fit: old versions may take no more of this disk' : undefined,
  ])
}
