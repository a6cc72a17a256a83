import { resolve } from 'node:path'
import { type Command, Option } from 'commander'
import { formatBytes } from '../../src/base/sizes.ts'
import { archiveLink, archiveProject } from '../../src/vault/index.ts'
import { advise, answer, count, refuseCall, shown } from '../answer.ts'
import { filledLeftOutWords } from '../left-out-words.ts'
import { drawProgress } from '../progress.ts'
import { inProject } from '../project-named.ts'
import { notSentWords } from '../unsent-words.ts'

type Options = { remote?: string; output: string; save?: string; format?: 'zip' | 'tar' }

export function archive(command: Command): void {
  command
    .argument('[project]')
    .requiredOption('-o, --output <file>', 'the archive')
    .option('--remote <link>', 'of the project behind this link; no account is needed for a public one')
    .option('--save <save>', 'as of this save; else the newest')
    .addOption(new Option('--format <format>', 'else what its name says, or zip').choices(['zip', 'tar']))
    .addHelpText('after', '\nExample:\n  quarn archive plans -o plans.zip')
    .action(async (project: string | undefined, { remote, output, save, format }: Options) => {
      const wish = {
        out: resolve(output),
        format: format ?? (/\.tar$/i.test(output) ? 'tar' : 'zip'),
        ...(save && { save: save.replace(/^#/, '') }),
        onPlanning: () => drawProgress('the cloud gathers the files'),
        onProgress: (bytes: number, total: number) => drawProgress(`${formatBytes(bytes)} of ${formatBytes(total)}`),
      }
      const done = (made: Awaited<ReturnType<typeof archiveLink>>) =>
        answer(made, ({ file, bytes, entries }) => `${shown(file)}: ${count(entries, 'file')}, ${formatBytes(bytes)}`)
      if (remote && project) refuseCall('a project or a link, not both')
      else if (remote) done(await archiveLink(remote, wish))
      else {
        await inProject([project], async asked => {
          const made = await archiveProject(asked.root, wish)
          done(made)
          if (made.ok && !save) advise(await notSentWords(asked.root))
          if (made.ok) advise(await filledLeftOutWords(asked.root))
        })
      }
    })
}
