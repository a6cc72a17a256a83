/** The sentence that says a project was taken down, from an engine run's output or from the vault; null when it was not. */
export function takenDownReason(_folder: string, _output: string): Promise<string | null> {
  throw new Error('not built yet')
}

/** Whether a project's repository is gone from the vault. */
export function goneOnVault(_folder: string): Promise<boolean> {
  throw new Error('not built yet')
}
