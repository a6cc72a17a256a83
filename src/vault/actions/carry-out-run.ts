import { existsSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { withHeldFileLock } from '../../base/file-lock.ts'
import { removeWhole } from '../../base/remove-whole.ts'
import { isDriveFull } from '../engine/free-space.ts'
import type { ActionStep } from '../rules/action-types.ts'
import { endProgramsIn } from './end-programs-in-folder.ts'
import { beatRun, claimRun, finishRun, type RunClaim, type RunReport } from './run-claim.ts'
import { besideRunFolder, prepareRunFolder, runFolderOf } from './run-folder.ts'
import { type RunEnd, type RunLogBook, runLogBook } from './run-log.ts'
import { runStep, type StepRun } from './run-step.ts'
import { type CloudAnswer, whileAway } from './runner-cloud.ts'
import { type RunnerHost, runnerHost, type Say } from './runner-host.ts'
import {
  dropOutputFile,
  filledMessage,
  makeOutputFile,
  readOutputs,
  saveResults,
  writableFolders,
} from './save-results.ts'
import { changedInEnvironment, type StepEnvironment, steeringSecret, stepEnvironment } from './step-environment.ts'
import { hasTool, shellOf } from './step-shell.ts'
import { guardRun, LAPSED, leaseLeftMs, type RunGuards, stoppedEnd } from './stop-run.ts'

export type RunResult =
  ({ ran: true; run: number; seconds: number } & RunEnd) | { ran: false; why: string; code?: string }

export type RunCalls = {
  beat?: (claim: RunClaim) => Promise<CloudAnswer>
  finish: (report: RunReport) => Promise<CloudAnswer>
  /** For tests: how often the claim is kept alive. */
  beatMs?: number
}

/** Claims the offered run of an action on a branch and carries it out. */
export async function runOne(
  host: RunnerHost,
  repository: string,
  action: string,
  branch: string,
  isWanted?: () => boolean,
): Promise<RunResult> {
  const claim = await whileAway(() => claimRun(host, repository, action, branch), isWanted)
  if (!claim.ok) return { ran: false, why: claim.error, ...(claim.code !== undefined && { code: claim.code }) }
  return runClaimed(host, repository, claim, {
    beat: () => beatRun(host, repository, claim),
    finish: report => finishRun(host, repository, action, branch, report),
  })
}

export function runnerRunOne(repository: string, action: string, branch: string, say?: Say): Promise<RunResult> {
  return runOne(runnerHost(say), repository, action, branch)
}

type Work = {
  host: RunnerHost
  repository: string
  claim: RunClaim
  folder: string
  book: RunLogBook
  guards: RunGuards
  running: { step?: StepRun | undefined }
}

/** Carries out a run and reports how it ended, whatever happens on the way. */
export async function runClaimed(
  host: RunnerHost,
  repository: string,
  claim: RunClaim,
  { beat, finish, beatMs }: RunCalls,
): Promise<RunResult> {
  const { run, lease, ask, machine } = claim
  const begun = Date.now()
  const branch = ask.branch_name ?? ask.branch
  const book = runLogBook(Object.values(claim.secrets ?? {}))
  const running: Work['running'] = {}
  const guards = guardRun(claim, beat, () => running.step?.kill(), beatMs)
  host.say(`  ${ask.action} run ${run} on ${branch}: claimed (save ${ask.number})`)
  book.note(
    `# ${ask.def.name}, run ${run}, on ${machine}, of save ${ask.number} (${ask.save.slice(0, 12)}) on ${branch}`,
  )
  let end: RunEnd
  try {
    end = await inRunFolder(host, repository, claim, folder =>
      carryOut({ host, repository, claim, folder, book, guards, running }),
    )
  } catch (error) {
    end = { outcome: 'failed', why: `the runner itself failed: ${(error as Error).message}`.slice(0, 400) }
  } finally {
    guards.end()
  }
  const seconds = Math.round((Date.now() - begun) / 100) / 10
  if (end === LAPSED) return { ran: true, run, seconds, ...end }
  // Other programs' last words stand in it.
  if (end.why !== undefined) end = { ...end, why: book.redact(end.why) }
  if (end.why !== undefined) book.note(`\n${end.outcome}: ${end.why}`)
  // Without the report another machine would carry the run out again.
  const report = { run, lease, ...end, seconds, log: book.text() }
  const taken = await whileAway(() => finish(report)).catch(
    (error: Error) => ({ ok: false, error: error.message }) as const,
  )
  if (!taken.ok) host.say(`  the report of ${ask.action} run ${run} was not taken: ${taken.error}`)
  return { ran: true, run, seconds, ...end }
}

/** Other runners of this machine, in this process or another, may have a run of the same action on another branch. */
async function inRunFolder(
  host: RunnerHost,
  repository: string,
  claim: RunClaim,
  work: (folder: string) => Promise<RunEnd>,
): Promise<RunEnd> {
  const folder = runFolderOf(host, repository, claim)
  if (folder === null)
    return {
      outcome: 'failed',
      why: 'the run names a project, an action or a save as none can be named: nothing was run',
    }
  mkdirSync(dirname(folder), { recursive: true })
  const inFolder = async () => {
    // A runner that was killed may have left something there.
    if (existsSync(folder)) endProgramsIn(folder)
    try {
      return await work(folder)
    } finally {
      // The next run may use it again, but not at the cost of everything else on this machine.
      if (await isDriveFull(folder)) await removeWhole(folder)
    }
  }
  return withHeldFileLock(besideRunFolder(folder, 'run'), inFolder, leaseLeftMs(claim))
}

async function carryOut(work: Work): Promise<RunEnd> {
  const { host, repository, claim, folder, book } = work
  const { def, number } = claim.ask
  const steering = steeringSecret(claim)
  if (steering !== undefined)
    return { outcome: 'failed', why: `the secret ${steering} would change what the steps start: give it another name` }
  const prepared = await prepareRunFolder(host, repository, claim, folder)
  if (!prepared.ok) return { outcome: 'failed', why: prepared.error }
  const { whole, roots } = prepared.view
  book.note(`working folder at save ${number}${whole ? '' : `, holding ${roots.join(', ')}`}`)

  const shell = shellOf(def.shell)
  const missing = shell === null ? noShellWords(def.shell!) : await missingTool(def.needs.tools)
  if (shell === null || missing) return { outcome: 'failed', why: `${missing} (${claim.machine})` }

  const outputFile = makeOutputFile()
  try {
    const changed = changedFiles(claim, folder)
    const before = writableFolders(def, folder)
    const named = changedInEnvironment(changed)
    if (named.length < changed.length)
      book.note(`QUARN_CHANGED names the first ${named.length} of ${changed.length} changed files: no more fit in it`)
    const stopped = await runSteps(work, shell, changed, stepEnvironment(claim, named, outputFile))
    if (stopped) return stopped
    if (def.needs.write.length === 0) return { outcome: 'ok' }
    // A message is read by everybody who has the project.
    const message = book.redact(filledMessage(def.save.message, readOutputs(outputFile), changed.length))
    // What the steps deleted whole is a change too.
    const writable = new Set([...before, ...writableFolders(def, folder)])
    const place = { host, repository, claim, folder, note: book.note }
    return await saveResults(place, message, [...writable])
  } finally {
    dropOutputFile(outputFile)
  }
}

function noShellWords(shell: string): string {
  return `the action runs in ${shell}, and this machine has none (on Windows: Git for Windows' ${shell})`
}

async function missingTool(tools: readonly string[]): Promise<string | undefined> {
  for (const tool of tools) {
    if (!(await hasTool(tool))) return `the action needs ${tool}, and it is not on this machine's PATH`
  }
  return undefined
}

function changedFiles({ ask }: RunClaim, folder: string): string[] {
  return (ask.changed ?? [])
    .filter(({ path, kind }) => kind !== 'deleted' && existsSync(join(folder, path)))
    .map(({ path }) => path)
}

/** Runs the steps one after another; answers how the run ended when they did not all go well. */
async function runSteps(
  work: Work,
  shell: string,
  changed: readonly string[],
  env: StepEnvironment,
): Promise<RunEnd | undefined> {
  for (const [at, step] of work.claim.ask.def.steps.entries()) {
    for (const file of step.each === 'changed' ? changed : [undefined]) {
      if (work.guards.stop) return stoppedEnd(work.claim, work.guards.stop)
      const exit = await runOnce(work, shell, step, file, env)
      if (work.guards.stop) return stoppedEnd(work.claim, work.guards.stop)
      if (exit !== 0) {
        const name = step.name === undefined ? '' : ` (${step.name})`
        return { outcome: 'failed', why: `step ${at + 1}${name} exited ${exit}`, exit }
      }
    }
  }
  return undefined
}

async function runOnce(
  { folder, book, running }: Work,
  shell: string,
  step: ActionStep,
  file: string | undefined,
  env: StepEnvironment,
): Promise<number> {
  book.note(`\n$ ${step.run}${file === undefined ? '' : `   (FILE=${file})`}`)
  const output = book.stepOutput()
  const where = { folder, env: file === undefined ? env : { ...env, FILE: file } }
  running.step = runStep(shell, step.run, where, { piece: output.piece, note: book.note })
  try {
    return await running.step.ended
  } finally {
    running.step = undefined
    output.end()
  }
}
