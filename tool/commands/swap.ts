/*
 * Lists the files that exist in two versions and changes which version lies in the folder. With a
 * path, the choice goes to swapSuperposition and the answer tells what is there now; without one,
 * list prints the open clashes, or with --settled the past ones, too. The listing also suggests
 * commands, and it tries a few clashes for a clean merge so that it can offer to put one file
 * together.
 */
import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { mergesCleanly } from '../../src/vault/copy/clashes/merges-cleanly.ts'
import type { OpenClash } from '../../src/vault/copy/clashes/open-clashes.ts'
import { superposedClashes, superpositionsLabelled, swapSuperposition } from '../../src/vault/index.ts'
import { answer, shown } from '../answer.ts'
import { type Asked, inProjectAt, projectPaths } from '../project-named.ts'

/**
 * Each try is awaited in turn, so this bounds how long a listing with many clashes takes.
 */
const TRIED_MOST = 5

type Options = { to?: string; beside?: true; all?: true; settled?: true }

export function swap(command: Command): void {
  command
    .usage('[project] [path] [options]')
    .argument('[words...]')
    .option('--to <version>', 'this version: "kept", or whose it is')
    .option('--beside', 'lay the other version beside the file instead')
    .option('--all', 'with --beside: every version, and what they come from')
    .option('--settled', 'list the clashes that were settled, too')
    .addHelpText(
      'after',
      '\nWhen two people change the same of a file, both versions are kept (a superposition), until somebody settles it.\n\nExamples:\n  quarn swap plans               lists the files in two versions\n  quarn swap notes.txt --to kept',
    )
    .action((words: string[], options: Options) =>
      inProjectAt(words, async asked => {
        const [path] = projectPaths(asked, asked.rest)
        // A dot means the whole project, which has no version to swap, so it lists like a missing
        // path.
        if (!path || path === '.') return list(asked, options.settled)
        const { to, beside, all } = options
        const swapped = await swapSuperposition(asked.root, path, { to, beside, all })
        answer(swapped, ({ here, beside: copy, besides }) => {
          // The list in besides goes before the single copy. If neither is there, nothing was laid
          // beside the file, and the answer tells which version the file itself shows.
          const copies = besides ?? (copy ? [copy] : [])
          if (copies.length > 0) return `beside it now: ${copies.map(shown).join(', ')}`
          return here === 'kept'
            ? `${shown(path)} is the version that everybody has`
            : `${shown(path)} shows ${shown(here)} here`
        })
      }),
    )
}

async function list({ root, project }: Asked, settled?: true): Promise<void> {
  if (settled) {
    // Asking for all brings open and settled clashes in one result. A question mark takes the
    // place of a number that is not recorded.
    const past = await superposedClashes(root, { all: true })
    answer(past, done => [
      ...done.open.map(({ path, opened }) => `open     ${shown(path)}  since #${opened?.number ?? '?'}`),
      ...done.settled.map(
        clash => `settled  ${shown(clash.path)}  #${clash.opened?.number ?? '?'} to #${clash.settled?.number ?? '?'}`,
      ),
    ])
    return
  }
  const listed = await superpositionsLabelled(root)
  const name = shellWord(project.name)
  // Worked out before answer, because the callback there is synchronous and could not wait for the
  // merge tries.
  const together = await mergingPath(root, listed.open)
  answer(listed, ({ open }) => {
    if (open.length === 0) return 'no file is in two versions'
    // Made on two computers of one person, both are theirs.
    const areMine = open.some(({ kept, versions }) => versions.every(({ whoId }) => whoId && whoId === kept.whoId))
    // One clash whose versions all belong to the person of the kept one is enough to switch the
    // hint to kept|other, as "mine" and "theirs" would not tell those apart. The line on merging
    // drops out when mergingPath found nothing.
    return [
      ...open.map(({ path, kept, versions, here }) => {
        // The mark goes to the version whose place equals here; if none matches, no version set
        // aside is marked.
        const others = versions.map(side => `${versionWords(side)}${side.at === here ? ' (shown here)' : ''}`)
        return `${shown(path)}  kept: ${versionWords(kept)}; set aside: ${others.join(', ')}`
      }),
      together &&
        `\`quarn resolve ${name} three ${shellWord(together)}\` puts both together: they changed different lines of it`,
      `\`quarn swap ${name} <path>\` shows the other version, \`quarn resolve ${name} ${areMine ? 'kept|other' : 'mine|theirs'}|both <path>\` settles it`,
    ]
  })
}

/** A file whose versions go together by themselves. Of many clashes only the first ones are tried. */
async function mergingPath(root: string, open: OpenClash[]): Promise<string | undefined> {
  // Stops at the first clash that merges. With eight open clashes, the last three are not tried,
  // so undefined does not mean that none of them would merge.
  for (const clash of open.slice(0, TRIED_MOST)) if (await mergesCleanly(root, clash)) return clash.path
  return undefined
}

function versionWords({ label, deleted }: { label: string; deleted?: boolean }): string {
  return `${shown(label)}${deleted ? ' (deleted or moved it)' : ''}`
}
