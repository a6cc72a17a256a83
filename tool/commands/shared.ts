/*
 * Tells whether one file or folder of a project is kept from being shared, and in what words. The
 * path must be one that the rules cover, or one that is known to the project.
 */
import type { Command } from 'commander'
import { neverShareVerdict } from '../../src/vault/index.ts'
import { answer, refuseCall, shown } from '../answer.ts'
import { isKnown } from '../path-named.ts'
import { inProjectAt, projectPaths, refuseUnfound } from '../project-named.ts'

export function shared(command: Command): void {
  command
    .usage('[project] <path>')
    .argument('<words...>')
    .addHelpText(
      'after',
      '\nThe list is the file .quarnignore of the project.\n\nExample:\n  quarn shared build/plan.pdf',
    )
    .action((words: string[]) =>
      inProjectAt(words, async asked => {
        const [path, ...more] = projectPaths(asked, asked.rest)
        if (more.length > 0) return refuseCall('one file or folder at a time')
        if (!path || path === '.') return refuseCall('which file?')
        const verdict = await neverShareVerdict(asked.root, path)
        // The verdict comes first: a path that is never shared gets its answer even when nothing
        // lies there, while any other has to be known.
        if (!verdict.neverShared && !(await isKnown(asked.root, path)))
          return refuseUnfound(asked, `${shown(path)} is not here, and no save holds it`)
        answer({ ok: true, path, ...verdict }, () => verdict.words)
      }),
    )
}
