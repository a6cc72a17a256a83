export type ChangeLetter = 'A' | 'M' | 'D' | 'R'

/** How a save changed a file, from the engine's word for it. */
export function changeLetter(action: unknown, fromPath?: unknown): ChangeLetter {
  if (fromPath) return 'R'
  switch (typeof action === 'string' ? action.toLowerCase() : '') {
    case 'move':
    case 'moved':
    case 'rename':
    case 'renamed':
    case 'copy':
    case 'copied':
      return 'R'
    case 'add':
    case 'added':
    case 'create':
    case 'created':
      return 'A'
    case 'delete':
    case 'deleted':
    case 'remove':
    case 'removed':
      return 'D'
    default:
      return 'M'
  }
}
