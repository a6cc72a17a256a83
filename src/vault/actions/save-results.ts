/*
 * Turns what a run's steps left in its folder into one save and pushes it to the run's branch, and
 * reads the outputs that fill the save's message. `saveResults` leads through staging, holding
 * back private keys, marking, committing and pushing, and the first step that returns a `RunEnd`
 * settles the run. Engine commands that may work on local content go through `offlineFirst`. The
 * output file is separate: it is made before the steps write, read afterwards and then dropped.
 */
import { randomBytes } from 'node:crypto'
import { closeSync, existsSync, readSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openToRead } from '../../base/files-and-folders.ts'
import { noteId } from '../../base/process-notes.ts'
import { firstFew } from '../../base/texts.ts'
import { AI_KEYS } from '../../install/detected-agent.ts'
import { forgetHeldBack, heldBackOf, heldBackWords } from '../copy/saves/commit/held-back.ts'
import { holdPrivateKeys } from '../copy/saves/commit/hold-private-keys.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { type CommitRun, commitRun } from '../engine/output/commit-output.ts'
import { lastOutputLine, outputLines } from '../engine/output/output-lines.ts'
import { pushRun } from '../engine/output/push-output.ts'
import { needsVault } from '../engine/output/why-stopped.ts'
import { pathArg } from '../engine/path-args.ts'
import { ignoredIn } from '../never-share/is-never-shared.ts'
import { DOT_IGNORE } from '../never-share/never-share-list.ts'
import { nodeOf } from '../rules/action-paths.ts'
import type { ActionDefinition } from '../rules/action-types.ts'
import type { RunClaim } from './run-claim.ts'
import { tipOf } from './run-folder.ts'
import type { RunEnd } from './run-log.ts'
import { whileAway } from './runner-cloud.ts'
import type { RunnerHost } from './runner-host.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

type RunPlace = {
  host: RunnerHost
  repository: string
  claim: RunClaim
  folder: string
  /**
   * Also called on its own after destructuring, so it must not depend on `this`.
   */
  note(line: string): void
}

/** Makes one save of what a run's steps changed under the paths it may write, and pushes it to the run's branch. */
export async function saveResults(place: RunPlace, message: string, writable: readonly string[]): Promise<RunEnd> {
  const { host, folder, claim } = place
  // The order matters: keys can be held back only once files are staged, and the marks must be set
  // before the commit that carries them. `??` stops at the first failure.
  const failed = (await stageResults(place, writable)) ?? (await leaveKeysOut(place)) ?? (await markSave(place))
  if (failed) return failed
  const args = ['--identity', host.commitIdentity(), 'commit', message, '--non-interactive']
  const committed = commitRun(await offlineFirst(place, args, HOUR_MS))
  // The commit's own word is not enough: the folder's tip shows which save was really made, and
  // its id is what the run reports.
  const made = await tipOf(host, folder)
  if (committed.ok && made === null) {
    const why = "the run's save was made, and the folder could not say which save it stands on, so it was not pushed"
    return { outcome: 'failed', why }
  }
  // A tip that still equals the save the run started from means that no new save exists, even if
  // the commit reported success.
  if (!committed.ok || made === null || made === claim.ask.save) return nothingSaved(place, committed, writable)
  return (await pushSave(place)) ?? savedAs(place, message, made)
}

/** The folders that the steps may write, of those that are there. */
export function writableFolders(def: ActionDefinition, folder: string): string[] {
  const nodes = [...new Set(def.needs.write.map(nodeOf))]
  // An empty node stands for the whole folder, so "." alone covers the rest: `['', 'dist']` gives
  // `['.']`. Otherwise folders that no step made are dropped.
  return nodes.includes('') ? ['.'] : nodes.filter(node => existsSync(join(folder, node)))
}

async function stageResults(place: RunPlace, writable: readonly string[]): Promise<RunEnd | undefined> {
  for (const folder of writable) {
    const staged = await offlineFirst(place, ['stage', pathArg(folder), '--scan'], HOUR_MS)
    place.note(`staged ${folder}: ${outputLines(staged.out).slice(-2).join(' | ').slice(0, 300)}`)
    if (staged.ok) continue
    const lines = outputLines(staged.out)
    // The first line marked as an error says most; without one the last line has to do.
    const said = lines.find(line => line.startsWith('[Error]')) ?? lines.at(-1) ?? ''
    return { outcome: 'failed', why: `what the run wrote could not be staged: ${said}`.slice(0, 400) }
  }
  return undefined
}

/** A step may have made a private key, as for a certificate. */
async function leaveKeysOut({ folder, note }: RunPlace): Promise<RunEnd | undefined> {
  const held = await holdPrivateKeys(folder, noteId())
  if (!held.ok) return { outcome: 'failed', why: held.out.slice(0, 400) }
  const words = heldBackWords(heldBackOf(folder))
  if (words) note(`\n${words}`)
  // The list of held-back files is cleared once it is noted, so it is not told again for a later
  // save.
  forgetHeldBack(folder)
  return undefined
}

/** Says in the save that an action made it, and in which run. */
async function markSave(place: RunPlace): Promise<RunEnd | undefined> {
  const { run, machine, ask } = place.claim
  const marks = {
    [AI_KEYS.by]: 'agent',
    [AI_KEYS.source]: 'declared',
    [AI_KEYS.agent]: `action:${ask.action}`,
    'velloran.run': String(run),
    'velloran.run_base': ask.save,
    'velloran.run_machine': machine,
  }
  // `flat` turns the pairs into alternating key and value arguments, so all marks are set by one
  // command.
  const marked = await offlineFirst(place, ['revision', 'metadata', 'set', ...Object.entries(marks).flat()], MINUTE_MS)
  if (marked.ok) return undefined
  place.note(`\nthe engine said:\n${outputLines(marked.out).slice(-8).join('\n').slice(-1200)}`)
  return { outcome: 'failed', why: "the save could not be marked as the action's, so it was not made" }
}

async function nothingSaved(
  { host, folder, note }: RunPlace,
  committed: CommitRun,
  writable: readonly string[],
): Promise<RunEnd> {
  // The marks were set before the commit and no save took them, so they are cleared here, or they
  // would still be pending in the folder.
  await host.kelm(folder, ['revision', 'metadata', 'clear'], { offline: true, timeoutMs: MINUTE_MS })
  // A commit that fails for want of changes is no failure of the run; any other reason is.
  if (!committed.ok && committed.noSave !== 'nothing new') {
    note(`\nthe commit said:\n${outputLines(committed.out).slice(-8).join('\n').slice(-1200)}`)
    const why = `what the run wrote could not be saved: ${lastOutputLine(committed.out, 400) ?? ''}`
    return { outcome: 'failed', why: why.slice(0, 400) }
  }
  // The usual places for built files mostly are ignored.
  const ignored = writable.flatMap(node => ignoredIn(folder, node === '.' ? '' : node))
  if (ignored.length > 0) {
    const why = `no save takes ${firstFew(ignored)}: the project's ${DOT_IGNORE} leaves it out`
    return { outcome: 'nothing', why }
  }
  note('\nthe steps changed nothing under needs.write: nothing to save')
  return { outcome: 'nothing' }
}

async function pushSave({ host, repository, claim, folder, note }: RunPlace): Promise<RunEnd | undefined> {
  host.setRunToken(folder, claim.token)
  // `finally` makes the second `setRunToken` call, without a token, even when the push throws, so
  // the run's token is set only for the push. A busy vault is passed to `whileAway` under the code
  // "offline".
  const pushed = await whileAway(async () => {
    const push = pushRun(await host.kelm(folder, ['push'], { timeoutMs: HOUR_MS, repoHint: repository }))
    return { ...push, ...(push.vaultBusy && { code: 'offline' }) }
  }).finally(() => host.setRunToken(folder))
  if (pushed.ok) return undefined
  note(`\nthe push said:\n${outputLines(pushed.out).slice(-14).join('\n').slice(-1800)}`)
  // The refused save must not stay as the folder's tip, so the folder goes back to the save the
  // run began from.
  await host.kelm(folder, ['sync', claim.ask.save, '--reset'], { timeoutMs: HOUR_MS, repoHint: repository })
  if (pushed.runIsStale)
    return { outcome: 'stale', why: 'the branch moved while the run was going: its save was not pushed' }
  const said = lastOutputLine(pushed.out, 480) ?? 'the push failed'
  return { outcome: 'failed', why: `the run's save was refused: ${said}`.slice(0, 480) }
}

function savedAs({ note }: RunPlace, message: string, made: string): RunEnd {
  note(`\nsaved as "${message}" (${made.slice(0, 12)})`)
  return { outcome: 'ok', made }
}

/** A partial copy may lack content that only the vault has. */
async function offlineFirst(
  { host, folder, repository }: RunPlace,
  args: string[],
  timeoutMs: number,
): Promise<KelmResult> {
  // The same arguments may run twice, first offline and then with the vault, but the second time
  // only if the first stopped for want of it.
  const result = await host.kelm(folder, args, { offline: true, timeoutMs })
  if (!needsVault(result)) return result
  return host.kelm(folder, args, { timeoutMs, repoHint: repository })
}

/** Outputs are a few short values; whatever else a step writes there is not held in memory. */
const MOST_BYTES = 1_048_576

type RunOutputs = Map<string, string>

/** An empty file into which steps write "key=value" lines. */
export function makeOutputFile(): string {
  const file = join(tmpdir(), `vello-run-out-${randomBytes(6).toString('hex')}.txt`)
  // `wx` fails if the name is already taken instead of writing into another's file, and the mode
  // lets only the owner read it.
  writeFileSync(file, '', { flag: 'wx', mode: 0o600 })
  return file
}

export function dropOutputFile(file: string): void {
  // A step may have removed the file or put a folder in its place; neither makes this fail.
  rmSync(file, { force: true, recursive: true })
}

export function readOutputs(file: string): RunOutputs {
  const outputs: RunOutputs = new Map()
  for (const line of beginningOf(file).split(/\r?\n/)) {
    const at = line.indexOf('=')
    // Splits at the first equals sign, so `version = 1.2=b` gives `1.2=b`. A line without one, or
    // with nothing before it, is skipped, and a repeated name keeps its last value.
    if (at > 0) outputs.set(line.slice(0, at).trim(), line.slice(at + 1).trim())
  }
  return outputs
}

function beginningOf(file: string): string {
  let open: number | undefined
  try {
    // A step may have put a pipe there.
    open = openToRead(file)
    const bytes = Buffer.alloc(MOST_BYTES)
    // One read from the start, so content past `MOST_BYTES` is ignored. A file that cannot be
    // opened or read counts as empty, which means no outputs.
    return bytes.toString('utf8', 0, readSync(open, bytes, 0, MOST_BYTES, 0))
  } catch {
    return ''
  } finally {
    if (open !== undefined) closeSync(open)
  }
}

/** A save's message with the run's outputs in place of their names in braces; other braces stay as they are. */
export function filledMessage(message: string, outputs: RunOutputs, changed: number): string {
  // The replacement is a function, so a `$&` in an output is put in literally. `{count}` is always
  // the number of changed files, even if an output has that name; `{a b}` does not match because
  // of its space.
  return message.replace(/\{([A-Za-z_][A-Za-z0-9_]*)\}/g, (written, word: string) =>
    word === 'count' ? String(changed) : (outputs.get(word) ?? written),
  )
}
