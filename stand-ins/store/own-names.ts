/** The engine's own folders, at any depth and in any letter case: no save takes them, and none may write them. */
export function isOwnName(name: string): boolean {
  return name.length <= 6 && /^\.(quarn|kelm)$/i.test(name)
}

/** Whether a path leads out of its copy, or into the engine's own folders. */
export function leadsElsewhere(path: string): boolean {
  return ELSEWHERE.test(path)
}

const ELSEWHERE =
  process.platform === 'win32' ? /(?:^|[/\\])\.(?:\.|quarn|kelm)(?:[/\\]|$)|:/i : /(?:^|\/)\.(?:\.|quarn|kelm)(?:\/|$)/i
