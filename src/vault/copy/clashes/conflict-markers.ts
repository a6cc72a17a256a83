/** The text with every marked block replaced by one side, or null when it has no whole block. */
export function pickMarkerSide(text: string, side: 'mine' | 'theirs'): string | null {
  throw new Error(`not built: ${text} ${side}`)
}

/** Whether the whole text is one marked block. */
export function wholeFileConflict(text: string): boolean {
  throw new Error(`not built: ${text}`)
}
