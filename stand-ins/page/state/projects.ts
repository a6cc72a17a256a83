import { computed, signal } from '@preact/signals'
import { type ProjectsState, velloran } from '../bridge.ts'
import { project } from './place.ts'

const KEPT = 'projects'

/** Every project on this computer, as Velloran last told. At first, as it told the last time. */
export const projects = signal<ProjectsState | undefined>(kept())
export const current = computed(() => projects.value?.projects.find(({ path }) => path === project.value))

export async function refreshProjects(): Promise<void> {
  take(await velloran.vaultProjectsState())
}

/** Many answers come with the projects as they are afterwards. */
export function take(state: ProjectsState): void {
  // Those that are only in the cloud, and suggestions, come when they were asked for.
  const { cloudOnly, suggestions } = projects.peek() ?? {}
  projects.value = { ...(suggestions && { suggestions }), ...(cloudOnly && { cloudOnly }), ...state }
  localStorage.setItem(KEPT, JSON.stringify(projects.value))
}

function kept(): ProjectsState | undefined {
  const text = localStorage.getItem(KEPT)
  return text ? (JSON.parse(text) as ProjectsState) : undefined
}
