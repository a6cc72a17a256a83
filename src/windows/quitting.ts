let quitting = false

/** Whether the application ends: only then does closing the main window close it. */
export const isQuitting = (): boolean => quitting

export function startQuitting(): void {
  quitting = true
}
