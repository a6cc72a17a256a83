/*
 * Asks the vault what is new in a project since a cursor and prints it as a short list. Leftover
 * words of the call give at most one cursor, and the two options pass through untouched. The
 * printed answer ends with a fresh cursor, so one call hands over to the next.
 */
import type { Command } from 'commander'
import { projectSince } from '../../src/vault/index.ts'
import { sinceLines } from '../../src/vault/team/news-lines.ts'
import type { ProjectNews } from '../../src/vault/team/since.ts'
import { answer, refuseCall, shown } from '../answer.ts'
import { inProjectWith } from '../project-named.ts'

type Options = { mine?: true; first?: string }

export function since(command: Command): void {
  command
    .usage('[project] [cursor] [options]')
    .argument('[words...]')
    .option('--mine', 'only what concerns files that you have changed and not sent')
    .option('--first <what>', 'posts that come first: editing, branch or author:<name>, with commas')
    .addHelpText(
      'after',
      '\nEach answer ends with a cursor: give it to the next one, and you hear only what is new since.\n\nExamples:\n  quarn since                   since this copy last met the cloud\n  quarn since <cursor> --mine',
    )
    .action((words: string[], { mine, first }: Options) =>
      inProjectWith(words, async ({ root, rest }) => {
        // With no word left, the cursor is undefined, and the vault decides where to start.
        if (rest.length > 1) return refuseCall('one cursor at a time')
        answer(await projectSince(root, { cursor: rest[0], mine, first }), newsLines)
      }),
    )
}

function newsLines(news: ProjectNews): string[] {
  const { superpositions, threads, cursor, now } = news
  const clashes = (paths: string[], what: string) => paths.map(path => `- ${shown(path)} ${what}`)
  const lines = [
    ...sinceLines(news),
    ...clashes(superpositions.opened, 'is kept in two versions (`quarn swap` lists them)'),
    ...clashes(superpositions.settled, 'was settled'),
    ...(threads.more ? ['- the board has more to tell: ask again with the cursor'] : []),
  ]
  // The fallback stands only when news, clashes and threads together gave no line. The cursor line
  // comes last in both cases, so a quiet answer can be followed up as well.
  return [...(lines.length > 0 ? lines : [`nothing is new since save ${now.number}`]), `cursor: ${cursor}`]
}
