/** What the running save of a project held out. */
export type HeldBack = { keys: string[]; unread: string[] }

export function heldBackOf(_root: string): HeldBack | undefined {
  throw new Error('not built')
}

export function addHeldBack(_root: string, _held: HeldBack): void {
  throw new Error('not built')
}

export function forgetHeldBack(_root: string): void {
  throw new Error('not built')
}

export function heldBackWords(_held: HeldBack | undefined): string | undefined {
  throw new Error('not built')
}

export function resetForTests(): void {}
