import type { ProjectRuntime } from '../../projects/runtime.ts'

export type DetectOptions = {
  /** After a forward sync the files hold unsaved edits: a clash is only marked, never superposed. */
  markOnly?: boolean
}

/**
 * Looks for a clash that an engine merge left. One that can be kept side by side is, and counts as none
 * (`runtime.superposed` lists its paths); true when the project is left in conflict.
 */
export async function detectConflict(
  root: string,
  runtime: ProjectRuntime,
  options: DetectOptions = {},
): Promise<boolean> {
  throw new Error(`not built: ${root} ${runtime} ${options.markOnly}`)
}

/** Pushes a clash just kept side by side; false when there is none. */
export async function pushSuperposed(root: string, runtime: ProjectRuntime): Promise<boolean> {
  throw new Error(`not built: ${root} ${runtime}`)
}

/** Whether an engine merge waits with clashing files. */
export async function waitingMerge(root: string): Promise<boolean> {
  throw new Error(`not built: ${root}`)
}
