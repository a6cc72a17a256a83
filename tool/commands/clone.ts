import { resolve } from 'node:path'
import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { fmtSize } from '../../src/base/sizes.ts'
import { onTransfers } from '../../src/vault/engine/transfers.ts'
import { notOnThisDisk } from '../../src/vault/history/not-on-this-disk.ts'
import { addFromLink, installFromVault, takeDownload } from '../../src/vault/index.ts'
import { managedRoot } from '../../src/vault/projects/new-project-folder.ts'
import { advise, adviseOn, answer, refuseCall, shown } from '../answer.ts'
import { someOption } from '../option-values.ts'
import { clashesOpenWords } from '../telling-of-clashes.ts'

type Options = {
  into?: string
  branch?: string
  at?: string
  all?: true
  folders?: string[]
  files?: string[]
  view?: string
  yes?: true
}

export function clone(command: Command): void {
  command
    .usage('<name or link> [options]')
    .argument('<project>')
    .option(
      '--into <folder>',
      'the folder that gets the copy, else ~/Velloran; also for a further copy of a project that is here',
    )
    .option('--branch <branch>', 'start on this branch')
    .option('--at <save>', 'start at this save')
    .option('--all', 'with every file; else only its history and file list come, and `quarn pull` brings files')
    .option('--folders <a,b>', 'with these folders', someOption)
    .option('--files <x,y>', 'with these files', someOption)
    .option('--view <file>', 'with a link: without what the rules in this file leave out')
    .option('-y, --yes', 'also more than the download limit')
    .addHelpText('after', '\nExample:\n  quarn clone plans --into ~/second --all')
    .action(async (project: string, options: Options) => {
      const { into, folders, files, view, yes } = options
      const parent = into === undefined ? undefined : resolve(into)
      const isLink = project.includes('://')
      if (isLink && (options.branch || options.at)) {
        return refuseCall(
          'a link is copied as it stands on main: --branch and --at go with the name of a project of yours',
        )
      }
      if (view !== undefined && (!isLink || options.all || folders || files)) {
        return refuseCall('--view goes with a link, in place of --all, --folders and --files')
      }
      // What is refused never gets that far.
      const endWait = onTransfers(() => {
        endWait()
        advise(beforeWords(options))
      })
      const cloned = await (isLink
        ? addFromLink(project, parent, takenByLink(options))
        : installFromVault(project, parent, {
            further: into !== undefined,
            branch: options.branch,
            at: options.at,
            take: options.all && 'all',
            yes,
          }))
      if (!cloned.ok || !(folders || files)) {
        answer(cloned, ({ path, note, accessOnly, ...more }) => [
          `copied to ${shown(path)}`,
          'limited' in more ? limitedWords(path, more.limited) : undefined,
          note,
          accessOnly && `\`quarn show ${shellWord(path)}\` lists them`,
        ])
        advise(cloned.ok ? await copyWords(cloned.path) : wayOn(cloned.error))
        if (isOverLimit(cloned)) adviseOn(cloned, { project: { name: project } })
        return
      }
      for (const [kind, paths] of [
        ['folders', folders],
        ['files', files],
      ] as const) {
        const taken = paths && (await takeDownload(cloned.path, { kind, paths }, yes))
        if (!taken) continue
        if (!taken.ok)
          advise(
            `${shown(cloned.path)} is made, but holds ${kind === 'files' && folders ? 'only the folders' : 'no files'} yet`,
          )
        if (!taken.ok) {
          answer(taken, () => [])
          const [copy, list] = [shellWord(cloned.path), shellWord(paths.join(','))]
          const again = kind === 'files' ? `quarn pull ${copy} --files ${list}` : `quarn pull ${copy} --folders ${list}`
          if (isOverLimit(taken)) advise(`  it takes them all the same with: ${again} --yes`)
          return
        }
        advise(taken.note)
      }
      answer(cloned, ({ path }) => `copied to ${shown(path)}`)
      advise(await copyWords(cloned.path))
    })
}

const isOverLimit = (told: object): boolean => 'code' in told && told.code === 'over_limit'

function takenByLink({ all, view, yes }: Options) {
  if (view !== undefined) return { view: resolve(view) }
  return all ? (yes ? { force: true } : { take: 'all' as const }) : {}
}

async function copyWords(path: string): Promise<(string | undefined)[]> {
  return [await notOnThisDisk(path), clashesOpenWords(path, path)]
}

/** What somebody may not expect who knows other tools of this kind. */
function beforeWords({ into, all, folders, files, view }: Options): string[] {
  const isBare = !(all || folders || files || view)
  return [
    ...(into === undefined ? [`it goes into ${shown(managedRoot())}: --into <folder> chooses another one`] : []),
    ...(isBare ? ['it comes without its files: --all brings them too'] : []),
  ]
}

/** Every file was asked for, and none came. */
function limitedWords(path: string, limited?: { bytes: number; limit: number }): string | undefined {
  if (!limited) return undefined
  const sizes = `${fmtSize(limited.bytes)}, over your download limit of ${fmtSize(limited.limit)}`
  return `without its files: they are ${sizes}; \`quarn pull ${shellWord(path)} --all --yes\` brings them`
}

function wayOn(error: string): string | undefined {
  if (/already installed here/.test(error)) return '  `quarn list` tells where; --into <folder> makes a further copy'
  return undefined
}
