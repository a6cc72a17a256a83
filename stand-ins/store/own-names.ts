/** The engine's own folders, at any depth and in any letter case: no save takes them, and none may write them. */
export function isOwnName(name: string): boolean {
  return name.length <= 6 && /^\.(quarn|kelm)$/i.test(name)
}
