import { computed } from '@preact/signals'
import { type Project, type ProjectsState, USUAL_QUIET_MS, velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { nameOf } from '../paths.ts'
import { onceMore } from './in-turn.ts'
import { tell } from './just-done.ts'
import { kept } from './kept.ts'
import { project } from './place.ts'

/** Every project on this computer, as Velloran last told. At first, as it told the last time. */
export const projects = kept<ProjectsState | undefined>('projects', undefined)
export const current = computed(() => projects.value?.projects.find(({ path }) => path === project.value))
/** The other folders here that share its saves. */
export const otherCopies = computed(() => {
  const { path, repoId } = current.value ?? {}
  return projects.value?.projects.filter(other => repoId && other.repoId === repoId && other.path !== path) ?? []
})
/** Whether its folder was moved, renamed or deleted, or lies on a drive that is out. */
export const isFolderGone = computed(() => current.value?.detail === 'folder not found')

/** For how long the files of a project must be left alone before it saves them by itself: "3 minutes". */
export function quietTime({ idleMs = USUAL_QUIET_MS }: Project): string {
  return idleMs < 90_000 ? count(Math.round(idleMs / 1000), 'second') : count(Math.round(idleMs / 60_000), 'minute')
}

export const refreshProjects = onceMore(async () => {
  for (;;) {
    const before = projects.peek()
    const state = await velloran.vaultProjectsState()
    // What another answer told meanwhile may be newer.
    if (projects.peek() === before) return take(state)
  }
})

/** Many answers come with the projects as they are afterwards. */
export function take(state: ProjectsState): void {
  // Those that are only in the cloud, and suggestions, come when they were asked for.
  const { cloudOnly, suggestions } = projects.peek() ?? {}
  projects.value = { ...(suggestions && { suggestions }), ...(cloudOnly && { cloudOnly }), ...state }
}

/** Asks for something of the open project. What comes after another one was opened is dropped. */
export async function ofProject<T>(ask: (project: string) => Promise<T>, take: (answer: T) => void): Promise<void> {
  const asked = project.peek()
  if (asked === undefined) return
  const answer = await ask(asked)
  if (asked === project.peek()) take(answer)
}

/** Tells what became of a project, each thing on a line, also to somebody who has opened another one meanwhile. */
export function tellOf(root: string, ...news: (string | false | undefined)[]): void {
  const text = news.filter(Boolean).join('\n')
  if (text !== '') tell(root === project.peek() ? text : `${nameOf(root)}: ${text}`)
}
