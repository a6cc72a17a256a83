import type { Command } from 'commander'
import { nameOfAuthor } from '../../src/base/author-line.ts'
import { localTime, timeAsked } from '../../src/base/times.ts'
import { agentCalled } from '../../src/install/agents/agents.ts'
import type { SaveRow } from '../../src/vault/engine/history-records.ts'
import { branchesOf } from '../../src/vault/history/branches.ts'
import type { FileHistoryEntry } from '../../src/vault/history/files-at-saves/file-history.ts'
import { lastSaveWith } from '../../src/vault/history/files-at-saves/file-in-save.ts'
import { unreadHistory } from '../../src/vault/history/here-else-on-vault.ts'
import { saveAtTime } from '../../src/vault/history/history.ts'
import { vaultPosition } from '../../src/vault/history/position.ts'
import { branchGraph } from '../../src/vault/history/read-branches.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { fileHistoryPage, getHistoryWindow, historyPage } from '../../src/vault/read-verbs.ts'
import { advise, answer, refuse, refuseCall, rows, shown } from '../answer.ts'
import { wholeNumber } from '../option-values.ts'
import { folderWords, isFolder } from '../path-named.ts'
import { inProjectAt, noSaveWords, projectPaths, refuseUnfound, savedPath } from '../project-named.ts'

type Options = { number: number; before?: string; all?: true }

export function log(command: Command): void {
  command
    .usage('[project] [path] [options]')
    .argument('[words...]')
    .option('-n, --number <count>', 'how many saves', wholeNumber, 20)
    .option('--before <save>', 'only saves before this one, or before the end of a day, such as tuesday')
    .option('--all', 'the saves of every branch')
    .addHelpText('after', '\nExample:\n  quarn log notes.txt -n 5    the last five saves that changed notes.txt')
    .action((words: string[], { number, before: from, all }: Options) =>
      inProjectAt(words, async asked => {
        const { root, rest } = asked
        if (rest.some(word => /^-\d+$/.test(word))) return refuseCall('how many saves goes behind -n: quarn log -n 5')
        if (rest.length > 1) return refuseCall(`one file at a time, not ${rest.map(shown).join(' ')}`)
        const before = from === undefined ? undefined : await numberBefore(root, from)
        if (before === null) return refuseUnfound(asked, noSaveWords({ ...asked, rest: [] }, 'log', from))
        const [typed] = projectPaths(asked, rest)
        if (typed && typed !== '.') {
          const path = await savedPath(asked, rest[0]!)
          const page = await fileHistoryPage(root, path, { limit: number, before, gone: true, merged: true })
          const { entries: saves, ...about } = page
          if (saves.length > 0) {
            answer({ ok: true, ...about, saves }, () => [...rows(saves.map(entryLine)), older(about.more, saves)])
            advise(about.olderUnread)
          } else await refuseUnfound(asked, await noHistoryWords(root, path, before))
          return
        }
        if (all && before) return refuseCall('--all or --before: each branch has numbers of its own')
        if (before === 1) return refuse('no save is before #1')
        // What others have begun since is known once the cloud was asked.
        if (all) await branchesOf(root, isPublished(root))
        const page = all
          ? await getHistoryWindow(root, 'all', number)
          : await historyPage(root, before === undefined ? null : before - 1, number)
        const { rows: found, ...about } = page
        const saves = mergedBelow(found)
        const unread = saves.length === 0 ? await unreadHistory(root) : null
        if (unread) return refuse(unread)
        const here = all && (await vaultPosition(root))?.branchName
        answer({ ok: true, ...about, saves }, () => [
          ...rows(saves.map(row => saveLine(row, here))),
          all ? undefined : older(about.more, saves),
        ])
        advise(about.olderUnread)
      }),
    )
}

/** A list that ends at so many saves may pass for all there are. */
function older(more: unknown, saves: { version: number; side?: unknown }[]): string | undefined {
  const last = saves.findLast(({ side }) => !side)
  return more && last && process.stdout.isTTY ? `older ones: --before ${last.version}` : undefined
}

/** The number that the saves asked for lie below; null for no save's. */
async function numberBefore(root: string, text: string): Promise<number | null> {
  const number = Number(text.replace(/^#/, ''))
  if (Number.isSafeInteger(number) && number > 0) return number
  const time = timeAsked(text)
  const save = time === null ? null : await saveAtTime(root, time)
  return save ? save.version + 1 : null
}

async function noHistoryWords(root: string, path: string, before: number | undefined): Promise<string> {
  // A file that is gone has a history.
  if ((await isFolder(root, path)) || (before === undefined && (await lastSaveWith(root, path))))
    return folderWords(path)
  if ((await branchGraph(root)).has(path))
    return `${shown(path)} is a branch: \`quarn log --all\` lists the saves of all`
  return before ? `no save before #${before} changed ${shown(path)}` : `no save holds ${shown(path)}`
}

type Row = { signature: string; merge?: string; side?: true }

/** The rows of a list with what its last save merged below that save, as it stands below every other one. */
export function mergedBelow<T extends Row>(rows: readonly T[]): T[] {
  const last = rows.at(-1)
  const at = rows.findIndex(row => row.side && row.signature === last?.merge)
  // What a newer merge brought too stands below that one, above saves that are newer than the last.
  const isAbove = at >= 0 && rows.slice(at, -1).every(row => row.side)
  return last && isAbove ? [...rows.slice(0, at), last, ...rows.slice(at, -1)] : [...rows]
}

/** `here` is the branch that the copy is on, where the saves of all are listed. */
function saveLine(row: SaveRow, here?: string | false): string {
  const { version, message, branch, current, clash, clashOpen, side, tags = [] } = row
  const words = tags.map(({ tag }) => tag)
  const clashes = clash && (clashOpen ? 'clash open' : `clash ${clash}`)
  const marks = [here && branch, clashes, words.length > 0 && `tagged ${words.join(', ')}`].filter(Boolean)
  const said = marks.length > 0 ? `${message}  [${marks.join(', ')}]` : message
  // A number names a save of the branch itself; what a merge brought has its own numbers.
  const number = side || (here && branch !== here) ? undefined : version
  return `${current ? '*' : ' '} ${saveWords(number, row)}  ${shown(said)}`
}

function entryLine(entry: FileHistoryEntry): string {
  const { version, change, message, fromPath, side } = entry
  const moved = fromPath ? `  (was ${shown(fromPath)})` : ''
  return `  ${saveWords(side ? undefined : version, entry)}  ${change}  ${shown(message)}${moved}`
}

type Made = Pick<SaveRow, 'signature' | 'date' | 'author' | 'agent'>

/** Which save it is, when it was made, and by whom. */
function saveWords(number: number | undefined, { signature, date, author, agent }: Made): string {
  const who = agent ? `${nameOfAuthor(author)} (agent, ${agentCalled(agent)})` : nameOfAuthor(author)
  return `${(number ? `#${number}` : '').padEnd(5)} ${signature.slice(0, 12)}  ${localTime(date)}  ${who}`
}
