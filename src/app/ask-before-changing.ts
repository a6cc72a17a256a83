import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { plainLine } from '../base/plain-text.ts'
import type { Question } from '../base/question.ts'
import { realOf } from '../base/real-of.ts'
import { type Refused, refused } from '../base/refused.ts'
import type { Deed } from '../channels/table.ts'
import {
  type AskedOp,
  type AskedStep,
  type GuardDeps,
  type GuardStep,
  steersPrograms,
  stepsToAsk,
  whenAgreed,
} from '../guards/write-guard.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { desktopPlatform } from '../install/desktop-platform.ts'
import { pathKey } from '../install/path-key.ts'
import { notePageWrote } from '../vault/actions/files-of-page.ts'
import { projectsNow } from '../vault/projects/projects-file.ts'

/** What stands in the question, and on the button that says yes. */
const OP_WORDS: Record<AskedOp, [words: string, button: string]> = {
  write: ['Save changes to', 'Save'],
  'move-from': ['Move', 'Move'],
  'move-to': ['Move a file to', 'Move'],
  trash: ['Move to the bin', 'Move to the bin'],
  root: ['Make a project of', 'Make it a project'],
}

const OUTSIDE = 'It is outside your projects and the folders you opened in Velloran.'
const UNASKED = 'Choose a folder with Open folder to work there without this question.'
const STEERS_PROGRAMS =
  'Programs such as Git, AI agents and Velloran do what files in this folder say. If you did not just ask for this, choose Cancel.'

const agreed = new Set<string>()
const suggested = new Set<string>()
const pickedThisRun = new Set<string>()

export type GuardedDeed<Done> = {
  question: Question[]
  act(): Promise<Awaited<Done> | Refused>
  no(): Refused
}

/** A change that a page asks for. The person is asked about the steps outside their folders, and then `more`. */
export function guardedDeed<Done>(steps: GuardStep[], act: () => Done, more: Question[] = []): GuardedDeed<Done> {
  const judged = stepsToAsk(steps, guardDeps())
  const no = () => refused(CANCELLED)
  if (!judged.ok) return { question: [], act: async () => judged, no }
  return {
    question: [...judged.asked.map(toChange), ...more],
    act: () =>
      whenAgreed(steps, judged.asked, guardDeps(), () => {
        for (const { op, path } of steps) if (op === 'write' || op === 'move-to') notePageWrote(path)
        return act()
      }),
    no,
  }
}

const CANCELLED = 'not done: you cancelled it'

export type ThrowingDeed<Done> = Deed<Promise<Done>> & { no(): never }

/** The same for pages that expect an error where others are answered a refusal. */
export function throwingDeed<Done>(steps: GuardStep[], run: () => Promise<Done>): ThrowingDeed<Done> {
  const { question, act } = guardedDeed(steps, async () => ({ done: await run() }))
  const fail = (why: string): never => {
    throw new Error(why)
  }
  return {
    question,
    async act() {
      const said = await act()
      return 'done' in said ? said.done : fail(said.error)
    },
    no: () => fail(CANCELLED),
  }
}

/** What the guard judges by, as it is now. */
export function guardDeps(): GuardDeps {
  const data = getBaseDataDir()
  const platform = desktopPlatform()
  const installed = platform?.isPackaged ? [dirname(process.execPath), platform.resourcesPath] : []
  return {
    env: {
      platform: process.platform,
      home: homedir(),
      appData: process.env.APPDATA,
      programData: process.env.ProgramData,
      roots: [...projectRoots(), ...grantedFolders()],
      protectedDirs: [data, ...installed],
      notes: pastedNotesFolder(),
    },
    agreed,
  }
}

export function projectRoots(): string[] {
  return projectsNow()
    .projects.map(({ path }) => path)
    .filter(path => typeof path === 'string')
}

/** The texts that the person pasted are files there, which may be changed without a question. */
export function pastedNotesFolder(): string {
  return join(getBaseDataDir(), 'pasted')
}

/** Lets the page work in a folder that the person chose, until the application ends. */
export function grantFolder(folder: string): void {
  if (folder) pickedThisRun.add(folder)
}

function grantedFolders(): string[] {
  return [...pickedThisRun]
}

/** Called for a folder that Velloran itself came up with, or that was opened with it, and not a script in the page. */
export function noteSuggested(folder: string): void {
  suggested.add(pathKey(realOf(folder)))
}

function toChange({ op, real }: AskedStep): Question {
  if (op === 'root' && suggested.has(pathKey(realOf(real)))) return keepsHistory(real)
  const [words, yes] = OP_WORDS[op]
  // Whoever makes a project of a folder is about to choose it.
  const detail = steersPrograms(real) ? STEERS_PROGRAMS : op === 'root' ? OUTSIDE : `${OUTSIDE} ${UNASKED}`
  return { text: `${words} ${plainLine(real)}?`, detail, yes, calm: true }
}

/** No page came up with the folder: the person needs no warning of it. */
function keepsHistory(folder: string): Question {
  return {
    text: `Keep the history of ${plainLine(basename(folder) || folder)}?`,
    detail: `Each save is a version you can go back to. The folder stays where it is: ${plainLine(folder)}`,
    yes: 'Keep its history',
    calm: true,
  }
}

export function resetForTests(): void {
  agreed.clear()
  suggested.clear()
  pickedThisRun.clear()
}
