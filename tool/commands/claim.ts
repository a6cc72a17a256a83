import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { isInFolder } from '../../src/install/path-key.ts'
import { claimLine, projectClaim, projectClaims } from '../../src/vault/index.ts'
import { advise, answer, refuseCall, shown } from '../answer.ts'
import { type Asked, inProject, inProjectAt, placeAsked, projectPaths } from '../project-named.ts'

type Options = { for?: string; release?: true }

export function claim(command: Command): void {
  command
    .usage('[project] <ticket> [options]')
    .argument('<words...>')
    .option('--for <time>', 'how long, from a minute to a week')
    .option('--release', 'give it up')
    .addHelpText(
      'after',
      '\nA ticket is a file, a folder or any short text.\n\nExamples:\n  quarn claim notes.txt --for 2h\n  quarn claim notes.txt --release',
    )
    .action((words: string[], { for: time, release }: Options) =>
      inProjectAt(words, async asked => {
        if (asked.rest.length !== 1) return refuseCall('claim what? Give one file, folder or short text')
        const claimed = await projectClaim(asked.root, ticketOf(asked), {
          ...(time !== undefined && { for: time }),
          ...(release && { release }),
        })
        answer(claimed, done => {
          if ('released' in done) return `${shown(done.ticket)} is free`
          return done.claim ? claimLine(done.claim) : `${shown(done.ticket)} is yours`
        })
        if (!claimed.ok && 'taken' in claimed && claimed.taken) advise(`  ${claimLine(claimed.taken)}`)
      }),
    )
}

/** A file or folder is claimed by its place in the project, from whichever folder it is named. */
function ticketOf(asked: Asked): string {
  const text = asked.rest[0]!
  // A text such as /login is no path of the project.
  if (!isInFolder(placeAsked(asked, text), asked.root)) return text
  const [path = ''] = projectPaths(asked, [text])
  return path !== '.' && existsSync(join(asked.root, path)) ? path : text
}

export function claims(command: Command): void {
  command
    .argument('[project]')
    .addHelpText('after', '\nExample:\n  quarn claims plans')
    .action((project: string | undefined) =>
      inProject([project], async asked => {
        answer(await projectClaims(asked.root), ({ claims }) =>
          claims.length > 0
            ? claims.map(claimLine)
            : `nobody has claimed anything: \`quarn claim ${shellWord(asked.project.name)} <file>\` does`,
        )
      }),
    )
}
