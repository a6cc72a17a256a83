import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { plainLine, visibleText } from '../../base/plain-text.ts'
import { isSeenWhole, type Question } from '../../base/question.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { fileAtRevisionQuiet } from '../history/files-at-saves/file-at-revision.ts'
import { branchNamed, vaultBranch } from '../history/read-branches.ts'
import { parseAction } from '../rules/action-definition.ts'
import { definitionFile } from '../rules/action-types.ts'
import type { CloudAnswer } from './runner-cloud.ts'
import { NOT_PUBLISHED, runProjectOf } from './runner-place.ts'
import { seenOf, waitingRuns } from './runs.ts'
import { type ApproveOptions, projectActionApprove, projectActionStart, type StartOptions } from './start-action.ts'

/** A run that goes on only with a yes, to just what the question shows. */
type RunAsked = { ok: true; question: Question; run(): Promise<CloudAnswer> }

const CHANGED = 'not run: another save came meanwhile, which may run something else. Try again'

/** What an action would run if it were started now: the cloud takes the branch's newest save there, whatever lies here. */
export async function askToStart(root: string, action: string, options: StartOptions): Promise<RunAsked | Refused> {
  const repository = runProjectOf(root)
  if (!repository) return { ...NOT_PUBLISHED }
  const save = await newestInCloud(repository, options.branch)
  if (!save.ok) return save
  const question = await questionOf(root, action, save.id, options.inputs)
  if ('ok' in question) return question
  return {
    ok: true,
    question,
    async run() {
      const now = await newestInCloud(repository, options.branch)
      return now.ok && now.id === save.id ? projectActionStart(repository, action, options) : refused(CHANGED)
    },
  }
}

/** What a run would do that somebody else set off, and that waits for a yes. */
export async function askToApprove(root: string, action: string, asked: ApproveOptions): Promise<RunAsked | Refused> {
  const waiting = await waitingRun(root, action, asked)
  if (!waiting.ok) return waiting
  const { row, inputs } = waiting
  const question = await questionOf(root, action, row.save ?? '', inputs)
  if ('ok' in question) return question
  return {
    ok: true,
    question,
    async run() {
      const now = await waitingRun(root, action, asked)
      if (!now.ok || !isDeepStrictEqual(seenOf(now), seenOf(waiting))) return refused(CHANGED)
      // A branch may be called "default", or like another one's id: only as the cloud names it, it is surely this one.
      return projectActionApprove(root, action, { branch: decodeURIComponent(row.branch), save: row.save })
    },
  }
}

async function newestInCloud(repository: string, branch = 'main'): Promise<{ ok: true; id: string } | Refused> {
  try {
    const named = await branchNamed(repository, branch)
    if (!named.ok) return named
    const { latest } = named.id ? await vaultBranch(repository, named.id) : {}
    return latest ? { ok: true, id: latest } : refused(`the cloud has no save on ${plainLine(branch)}`)
  } catch (error) {
    return refused((error as Error).message)
  }
}

/** The run that is meant; the page names it by what it shows of it. */
async function waitingRun(root: string, action: string, { branch, save }: ApproveOptions) {
  const found = await waitingRuns(root, action, branch)
  if (!found.ok) return found
  const [waiting, ...more] = found.waiting.filter(({ row }) => !save || row.save === save)
  if (!waiting) return refused(`no run of ${plainLine(action)} waits for approval`)
  return more.length > 0 ? refused('runs of it wait on several branches: say which') : { ok: true as const, ...waiting }
}

/** All that a run's steps do and are given, as a save defines them. */
async function questionOf(
  root: string,
  action: string,
  save: string,
  inputs: Record<string, unknown> = {},
): Promise<Question | Refused> {
  const name = plainLine(action)
  const definition = definitionFile(action)
  const saved = await fileAtRevisionQuiet(root, join(root, definition), save)
  if (!saved.ok) return refused(`what ${name} would run could not be read in the cloud's newest save: ${saved.error}`)
  const text = readFileSync(saved.path, 'utf8')
  const parsed = parseAction(text, basename(definition))
  const given = [
    ...Object.entries(inputs).map(([input, value]) => `${input}=${value}`),
    ...(parsed.ok ? parsed.def.needs.secrets.map(secret => `the secret ${secret}`) : []),
  ]
  const lines = [commandsIn(text), ...(given.length > 0 ? [`It is given ${visibleText(given.join(', '))}.`] : [])]
  const question = {
    text: `Run the action ${name} in ${plainLine(basename(root))} now?`,
    detail: `${lines.join('\n\n')}\n\nIt runs with what your account may do. If you did not just ask for this, choose Cancel.`,
    yes: 'Run',
  }
  if (isSeenWhole(question)) return question
  return refused(`what ${name} runs is too long to show here: start it in a terminal`)
}

/** Every command of a definition, as a shell will read it; of a broken one, which may be read another way elsewhere, all. */
export function commandsIn(definition: string): string {
  const parsed = parseAction(definition, 'action.yml')
  return visibleText(parsed.ok ? parsed.def.steps.map(({ run }) => run.trim()).join('\n') : definition.trim())
}
