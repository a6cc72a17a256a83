import type { Command } from 'commander'
import { firstFew } from '../../src/base/first-few.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import { saveNamed } from '../../src/vault/history/save-named.ts'
import {
  projectStatus,
  restoreAsSave,
  restoreFromVault,
  restoreVersion,
  setAsideWords,
  vaultPosition,
} from '../../src/vault/index.ts'
import { advise, answer, count, refuse, shown } from '../answers/answer.ts'
import { erasedWords } from '../answers/erased-words.ts'
import { keptWords } from '../answers/kept-words.ts'
import { noSaveWords } from '../answers/no-save-words.ts'
import { type Asked, inProjectAt, projectPaths } from '../asked/project-named.ts'
import { spelledAsSaved } from '../asked/spelled-as-saved.ts'
import { tellingOfRules } from '../steps/dropped-rules.ts'
import { adviseOn } from '../steps/refusal-advice.ts'
import { restorePath } from '../steps/restore-path.ts'
import { tellOfGoneBack } from '../steps/tell-of-gone-back.ts'

type Options = { save?: string; reset?: true }

export function restore(command: Command): void {
  command
    .usage('[project] [path] [save] [options]')
    .argument('[words...]')
    .option('--save <save>', 'without a path: every file as it was at this save, as a new save')
    .option('--reset', 'with --save: move this copy to that save instead, and make no new one')
    .addHelpText(
      'after',
      `
A file as at an earlier save, and with --save the whole project, comes back as a new save, which is sent at once when
the project is in the cloud; a folder waits for your own save. Without a path and a save, a cloud copy that was deleted
comes back.

Examples:
  quarn restore drawings              the file or folder as it was at the last save
  quarn restore plans notes.txt 12    as it was at save 12
  quarn restore notes.txt tuesday     as it was at the end of that day, or at "2027-01-31 14:05"
  quarn restore notes.txt draft       as it is on the branch draft
  quarn restore plans --save 12       the whole project`,
    )
    .action((words: string[], { save, reset }: Options) =>
      inProjectAt(words, async asked => {
        const [path] = projectPaths(asked, asked.rest.slice(0, 1))
        const named = save ?? asked.rest[1]
        if (path === undefined && named === undefined) return restoreCloudCopy(asked)
        const signature = named ? await saveNamed(asked.root, named) : (await vaultPosition(asked.root))?.revision
        if (!signature) return refuse(noSaveWords(asked, 'restore', named))
        if (path !== undefined) {
          const spelled = await spelledAsSaved(asked.root, path, signature)
          await tellingOfRules(asked.root, () => restorePath(asked, spelled, signature))
        } else if (reset) await moveTo(asked, signature)
        else await restoreAll(asked, signature)
      }),
    )
}

async function restoreCloudCopy(asked: Asked): Promise<void> {
  const back = await restoreFromVault(asked.root)
  answer(back, done => [
    `the cloud copy of ${shown(asked.project.name)} is back, with its history`,
    done.publicLink ? `anyone can open it again with ${done.url}` : undefined,
  ])
  if (back.ok && 'error' in back) advise(`its link is not served yet: ${back.error}`)
  if (!back.ok && !asked.project.cloudDeletedAt) advise('  for files, name one: quarn restore <path> [save]')
  adviseOn(back, asked)
}

async function restoreAll(asked: Asked, signature: string): Promise<void> {
  const restored = await restoreAsSave(asked.root, signature)
  answer(restored, ({ files, erased, outside, saved, number, pushed }) => {
    if (!saved && files.length > 0) return `${count(files.length, 'file')} as at that save again, but in no new save`
    if (!saved) return erased || outside ? 'nothing was restored' : 'nothing differs from that save'
    return `${count(files.length, 'file')} as at save #${number} again, as a new save${pushed ? ', and sent' : ''}`
  })
  if (restored.ok) advise([erasedWords(restored), outsideWords(asked, restored.outside), keptWords(restored)])
  adviseOn(restored, asked)
  // What a person deleted since the last save is no difference between saves.
  const status = restored.ok ? await projectStatus(asked.root) : undefined
  const gone = status?.ok ? status.files.filter(({ change }) => change === 'D').length : 0
  if (gone === 0) return
  const back = `quarn restore ${shellWord(asked.root)} .`
  advise(`${count(gone, 'file')} that you deleted and did not save so: \`${back}\` brings them back`)
}

/** Everybody gets the new save, and to them the project is then as at that save only in part. */
function outsideWords({ project }: Asked, outside: string[] = []): string | undefined {
  if (outside.length === 0) return undefined
  const whole = `quarn sparse-checkout ${shellWord(project.name)} --mode whole`
  return `not as at that save, since this copy does not take them in: ${firstFew(outside.map(shown))} (\`${whole}\` first restores all)`
}

async function moveTo(asked: Asked, signature: string): Promise<void> {
  const moved = await restoreVersion(asked.root, signature)
  answer(moved, () => 'the files are as at that save now')
  if ('setAside' in moved && moved.setAside) advise(setAsideWords(moved.setAside))
  if (moved.ok) {
    advise(keptWords(moved))
    await tellOfGoneBack(asked)
  }
  adviseOn(moved, asked)
}
