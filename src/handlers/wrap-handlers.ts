import { guardedDeed, projectRoots } from '../app/ask-before-changing.ts'
import { type Refused, refused } from '../base/refused.ts'
import { messageOf } from '../base/texts.ts'
import type { Deed } from '../channels/table.ts'
import type { GuardStep } from '../guards/write-guard.ts'
import { pathKey } from '../install/path-key.ts'
import { getProjectsState, OlderSaveError } from '../vault/index.ts'

/** Runs once the write guard has allowed it in the places that the call names. */
export const whereAllowed =
  <Args extends unknown[], Done>(places: (...args: Args) => GuardStep[], run: (...args: Args) => Done) =>
  (...args: Args) =>
    guardedDeed(places(...args), () => run(...args))

/** What is done without a question, or not at all. */
export const unasked = <Done>(act: () => Done): Deed<Done> => ({ question: undefined, act })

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

/** The same for what is done only once the person agrees. */
export const caughtDeed =
  <Args extends unknown[], Done>(plan: (...args: Args) => Deed<Done> & { no(): Refused }) =>
  (...args: Args) => {
    const { question, act, no } = plan(...args)
    return { question, act: caught(act), no }
  }
