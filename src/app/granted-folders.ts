const pickedThisRun = new Set<string>()

/** Lets the page work in a folder that the person chose, until the application ends. */
export function grantFolder(folder: string): void {
  if (folder) pickedThisRun.add(folder)
}

export function grantedFolders(): string[] {
  return [...pickedThisRun]
}

export function resetForTests(): void {
  pickedThisRun.clear()
}
