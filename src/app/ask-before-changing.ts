import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { plainLine } from '../base/plain-text.ts'
import { realOf } from '../base/real-of.ts'
import type { Refused } from '../base/refused.ts'
import type { Person } from '../channels/person.ts'
import type { Box } from '../desktop/desktop.ts'
import { type AskedOp, type GuardDeps, type GuardStep, guarded, isVersionStore } from '../guards/write-guard.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { desktopPlatform } from '../install/desktop-platform.ts'
import { pathKey } from '../install/path-key.ts'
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
const IN_VERSION_STORE =
  'Programs that keep versions, such as Git and Velloran, do what files in this folder say. If you did not just ask for this, choose Cancel.'

const writeApproved = new Set<string>()
const suggested = new Set<string>()
const pickedThisRun = new Set<string>()

/** Whether changes that the page asks for may be made; the person is asked about those outside their folders. */
export function guardedOps(person: Asker, steps: GuardStep[]): Promise<{ ok: true } | Refused> {
  return guarded(steps, guardDeps(person))
}

/** What the guard judges by, as it is now. */
export function guardDeps(person: Asker): GuardDeps {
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
    approved: writeApproved,
    ask: (op, real) => asked(person, op, real),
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

type Asker = Pick<Person, 'ask'>

async function asked(person: Asker, op: AskedOp, real: string): Promise<boolean> {
  const question = op === 'root' && suggested.has(pathKey(realOf(real))) ? keepsHistory(real) : mayDo(op, real)
  return (await person.ask({ kind: 'question', cancel: 1, ...question }, 'focused')) === 0
}

type Question = Pick<Box, 'text' | 'detail' | 'buttons' | 'standard'>

function mayDo(op: AskedOp, real: string): Question {
  const [words, button] = OP_WORDS[op]
  return {
    text: `${words} ${plainLine(real)}?`,
    // Whoever makes a project of a folder is about to choose it.
    detail: isVersionStore(real) ? IN_VERSION_STORE : op === 'root' ? OUTSIDE : `${OUTSIDE} ${UNASKED}`,
    buttons: [button, 'Cancel'],
    standard: 1,
  }
}

/** No page came up with the folder: the person needs no warning of it. */
function keepsHistory(folder: string): Question {
  return {
    text: `Keep the history of ${plainLine(basename(folder) || folder)}?`,
    detail: `Each save is a version you can go back to. The folder stays where it is: ${plainLine(folder)}`,
    buttons: ['Keep its history', 'Cancel'],
    standard: 0,
  }
}

export function resetForTests(): void {
  writeApproved.clear()
  suggested.clear()
  pickedThisRun.clear()
}
