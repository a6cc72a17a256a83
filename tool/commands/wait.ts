import type { Command } from 'commander'
import { refuseCall } from '../answer.ts'
import { waitForPosts } from '../posts.ts'
import { inProjectAt, projectPaths } from '../project-named.ts'

type Options = { project?: true; for?: string }

export function wait(command: Command): void {
  command
    .usage('[project] [path] [options]')
    .argument('[words...]')
    .option('--project', "in the project's own thread")
    .option('--for <time>', 'for at most this long; 10m unless you say so')
    .addHelpText(
      'after',
      '\nExamples:\n  quarn wait                    in the thread of your team\n  quarn wait notes.txt --for 1h',
    )
    .action((words: string[], { project, for: time }: Options) =>
      inProjectAt(words, async asked => {
        const [path, ...more] = projectPaths(asked, asked.rest)
        if (more.length > 0 || (path && project)) return refuseCall('one thread at a time')
        const isProject = project || path === '.'
        await waitForPosts(asked, isProject ? { project: true } : path === undefined ? {} : { path }, time)
      }),
    )
}
