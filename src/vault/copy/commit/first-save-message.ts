import { pathKey } from '../../../install/path-key.ts'

const messages = new Map<string, string>()

/** Remembers the message that the first save of a folder's import will carry; an empty one forgets it. */
export function setFirstVersionMessage(root: string, message: string): void {
  const words = message.trim()
  if (words === '') messages.delete(pathKey(root))
  else messages.set(pathKey(root), words)
}

/** The message for a folder's first save, if one was set; it serves once. */
export function takeFirstVersionMessage(root: string): string | undefined {
  const message = messages.get(pathKey(root))
  messages.delete(pathKey(root))
  return message
}
