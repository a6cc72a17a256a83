/** Remembers the message of an import's first save; an empty one forgets it. */
export function setFirstVersionMessage(_root: string, _message: string): void {
  throw new Error('not built')
}

export function takeFirstVersionMessage(_root: string): string | undefined {
  throw new Error('not built')
}

export function resetForTests(): void {}
