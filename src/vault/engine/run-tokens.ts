import { resolve } from 'node:path'

const tokens = new Map<string, string>()

/** Presets the vault token of every online run in a folder; without a token the preset ends. */
export function setRunToken(root: string, token?: string): void {
  if (token) tokens.set(resolve(root), token)
  else tokens.delete(resolve(root))
}

export function runTokenOf(root: string): string | undefined {
  return tokens.get(resolve(root))
}
