import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import type { SaveResult } from '../../src/vault/copy/saves/asked-saves.ts'
import { stagedChanges } from '../../src/vault/copy/saves/commit/staging-list.ts'
import { commitPaths } from '../../src/vault/copy/saves/commit-paths.ts'
import { type GoneBack, goneBack, goneBackWords } from '../../src/vault/copy/standing/gone-back.ts'
import { vaultPosition } from '../../src/vault/history/position.ts'
import { readSaves } from '../../src/vault/history/read-saves.ts'
import { advise, adviseOn, answer, count, shown } from '../answer.ts'
import { outsideWords, unsavableWords } from '../left-out-words.ts'
import { drawProgress } from '../progress.ts'
import { type Asked, callFor, inProjectAt, projectPaths } from '../project-named.ts'
import { BROKEN_OFF } from '../run-in-service.ts'
import { whyUnchanged } from './add.ts'

type Options = { message?: string; all?: true; yes?: true }

export function commit(command: Command): void {
  command
    .usage('[project] [paths...] [options]')
    .argument('[words...]')
    .option('-m, --message <text>', 'what the save is about')
    .option('-a, --all', 'every change, also when only some are staged')
    .option('-y, --yes', 'also when it deletes a great many files')
    .addHelpText('after', '\nExample:\n  quarn commit notes.txt -m "notes of the meeting"')
    .action((words: string[], { message, all, yes }: Options) =>
      inProjectAt(words, async asked => {
        const paths = asked.rest.length > 0 ? projectPaths(asked, asked.rest) : undefined
        const back = paths ? null : await undoneBySave(asked.root)
        if (back) advise(goneBackWords(asked.project.name, back))
        drawProgress('saving')
        const options = { all: all === true, yes: yes === true, takesBack: back?.takesBack === true }
        const result = await commitPaths(asked.root, paths, message, options)
        const saved = await withItsNumber(asked, await savedByService(asked.root, result))
        answer(saved, ({ saved: made, number, signature = '', parts, staged }) => {
          if (!made) return nothingSavedWords(asked, saved)
          const files = staged === undefined ? '' : `, ${count(staged, 'file')}`
          return `saved ${number ? `#${number}  ` : ''}${signature.slice(0, 12)}${files}${parts ? `, in ${parts} parts` : ''}`
        })
        adviseOn(saved, asked)
        advise([
          ...(saved.code === 'not_changed'
            ? [...(await whyUnchanged(asked.root, saved.unknown)), messageHint(asked, paths, message)]
            : []),
          saved.notSent,
          saved.aside,
          saved.heldBack,
          unsavableWords(saved.unsavable),
          await outsideWords(asked.root, asked.project.name),
          ...(saved.ok ? (saved.heldOut ?? []) : []).map(
            ({ path, why, how }) => `${shown(path)} was left out: ${why} (${how})`,
          ),
        ])
        adviseOn({ ok: false, error: saved.notSent }, asked)
      }),
    )
}

function nothingSavedWords(asked: Asked, { message, heldBack, heldOut, staged }: SaveResult): string {
  if (message) return message
  if (heldOut && staged === undefined) return 'nothing else has changed since the last save'
  if (heldBack) return 'nothing was saved'
  // A save takes only what is staged, where anything is: other files may have changed.
  return staged === undefined
    ? 'nothing has changed since the last save'
    : `nothing staged has changed since the last save: \`${callFor(asked, 'unstage', '.')}\` lets a save take every change`
}

/** What a save of every change takes back, when there is one to make. */
async function undoneBySave(root: string): Promise<GoneBack | null> {
  const back = await goneBack(root)
  const changes = back && (await stagedChanges(root))
  return changes && changes.staged.length === 0 && changes.unstaged.length > 0 ? back : null
}

/** Words in the place of the paths, or behind them, are mostly meant as the message, or as the rest of it. */
function messageHint(asked: Asked, paths: string[] = [], message = ''): string | undefined {
  const { root, rest } = asked
  const isPath = (word: string, at: number) => existsSync(join(root, paths[at]!)) || /^\S*([/\\]|\.\w)/.test(word)
  const files = rest.slice(0, rest.findLastIndex(isPath) + 1)
  const text = [message, ...rest.slice(files.length)].join(' ').trim()
  return /\s/.test(text) && !/\s/.test(message)
    ? `  a message goes behind -m, in quotes: ${callFor(asked, 'commit', ...files.map(file => shellWord(file)), '-m', shellWord(text))}`
    : undefined
}

/** A save that is sent at once may be merged with others' by now, and its number is that of one of theirs. */
async function withItsNumber({ root, project }: Asked, result: SaveResult): Promise<SaveResult> {
  if (!result.saved || !project.autoPush) return result
  const position = await vaultPosition(root)
  return position?.revision === result.signature ? result : { ...result, number: undefined }
}

/** The save that the background service had made for this command before it was gone: what changed is in there. */
async function savedByService(root: string, result: SaveResult): Promise<SaveResult> {
  const began = Number(process.env[BROKEN_OFF])
  if (result.saved || !began) return result
  const { rows } = await readSaves(root, { count: 1 }, { offline: true })
  const [newest] = rows
  // Its time is in whole seconds.
  if (!newest || Date.parse(newest.date) < began - 1000) return result
  return { ok: true, saved: true, number: newest.version, signature: newest.signature }
}
