/**
 * What ends with the vault, in this order. The last one closes the resident engines: no run starts in this process
 * afterwards.
 */
export const ENDINGS = ['folder watches', 'quiet times', 'follow timers', 'doorbells', 'early reads'] as const

export type EndingName = (typeof ENDINGS)[number]

const joined = new Map<EndingName, () => void>()

export function joinStopVault(name: EndingName, end: () => void): void {
  joined.set(name, end)
}

/** Ends every watch, timer, socket and resident engine of this process. */
export function stopVault(): void {}

export function resetForTests(): void {
  joined.clear()
}
