import type { Command } from 'commander'
import { fmtSize, formatBytes } from '../../src/base/sizes.ts'
import { cacheLimits, dropPartialDownload, partialDownloads } from '../../src/vault/index.ts'
import { answer, count, shown } from '../answer.ts'

export function cache(command: Command): void {
  command
    .option('--drop <folder>', 'delete what is set aside there, or ALL of it')
    .addHelpText('after', '\nExample:\n  quarn cache --drop ALL')
    .action(async ({ drop }: { drop?: string }) => {
      if (drop !== undefined) {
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
