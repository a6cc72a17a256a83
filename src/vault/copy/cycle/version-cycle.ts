export const CYCLE_BUSY = 'busy'
export const CYCLE_LOCKED = 'locked'

/** Gathers changed names until the folder is quiet, then saves. */
export function scheduleCycle(_root: string, _names: Iterable<string>): void {
  throw new Error('not built')
}

export function fireCheckpoint(_root: string): void {
  throw new Error('not built')
}

/** One save of a project under its save lock. What it did is left in the project's runtime record. */
export async function versionCycle(
  _root: string,
  _names: readonly string[] | null,
  _message: string,
  _namedPaths?: readonly string[],
  _options?: { yes?: boolean },
): Promise<typeof CYCLE_BUSY | typeof CYCLE_LOCKED | undefined> {
  throw new Error('not built')
}

export function resetForTests(): void {}
