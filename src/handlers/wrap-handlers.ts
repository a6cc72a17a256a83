import { guardedOps, projectRoots } from '../app/ask-before-changing.ts'
import { type Refused, refused } from '../base/refused.ts'
import { messageOf } from '../base/texts.ts'
import type { Over, Person } from '../channels/person.ts'
import type { Box } from '../desktop/desktop.ts'
import type { GuardStep } from '../guards/write-guard.ts'
import { pathKey } from '../install/path-key.ts'
import { getProjectsState, OlderSaveError } from '../vault/index.ts'

/** Runs once the write guard has allowed it in the places that the call names. */
export const whereAllowed =
  <Args extends unknown[], Done>(places: (...args: Args) => GuardStep[], run: (...args: Args) => Done) =>
  async (person: Person, ...args: Args): Promise<Awaited<Done> | Refused> => {
    const said = await guardedOps(person, places(...args))
    return said.ok ? await run(...args) : said
  }

type Question = { text: string; detail: string; yes: string }

/** Asks before something that a page alone must not do. */
export async function allows(person: Person, question: Question, over: Over = 'caller'): Promise<boolean> {
  return (await person.ask(warning(question), over)) === 1
}

/** Return and Escape, pressed without reading, are a no. */
export function warning({ text, detail, yes }: Question): Box {
  return { kind: 'warning', title: 'Velloran', text, detail, buttons: ['Cancel', yes], cancel: 0, standard: 0 }
}

/** The person closed the chooser. */
export const CANCELED = refused('canceled')

/** The answer is the state of all projects, and in the named field what the operation did. */
export const withState =
  <const Field extends string, Args extends unknown[], Done>(
    field: Field,
    run: (...args: Args) => Done,
    state: Parameters<typeof getProjectsState>[0] = {},
  ) =>
  async (...args: Args) => {
    const done = await run(...args)
    return { ...(await getProjectsState(state)), [field]: done } as Awaited<ReturnType<typeof getProjectsState>> &
      Record<Field, Awaited<Done>>
  }

/** Runs only for a folder that is one of this machine's projects. */
export const inProject =
  <Args extends [project: string, ...unknown[]], Done>(run: (...args: Args) => Done) =>
  async (...args: Args): Promise<Awaited<Done> | Refused> => {
    const refusal = notAProject(args[0])
    return refusal ? refused(refusal) : await run(...args)
  }

/** Why the page may not ask about a folder: it is no project of this machine. Folders that it left out are passed over. */
export function notAProject(...folders: (string | undefined)[]): string | null {
  const projects = new Set(projectRoots().map(folder => pathKey(folder)))
  const isStrange = (folder: string | undefined) => folder !== undefined && !(folder && projects.has(pathKey(folder)))
  return folders.some(isStrange) ? "that folder is not one of this machine's projects" : null
}

/** A save that only an older version could read becomes an answer; every other error stays one. */
export const olderSaid =
  <Args extends unknown[], Done, Said>(run: (...args: Args) => Done, say: (words: string) => Said) =>
  async (...args: Args): Promise<Awaited<Done> | Said> => {
    try {
      return await run(...args)
    } catch (error) {
      if (error instanceof OlderSaveError) return say(error.message)
      throw error
    }
  }

export const olderRefusal = (error: string) => ({ ok: false as const, code: 'older_save' as const, error })

/** Whatever the operation throws becomes a refusal. */
export const caught =
  <Args extends unknown[], Done>(run: (...args: Args) => Done) =>
  async (...args: Args): Promise<Awaited<Done> | Refused> => {
    try {
      return await run(...args)
    } catch (error) {
      return refused(messageOf(error))
    }
  }
