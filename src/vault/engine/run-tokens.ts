import { resolve } from 'node:path'

const RUN_TOKENS = new Map<string, string>()

/** Presets the vault token of every online run in a folder; without a token the preset ends. */
export function setRunToken(root: string, token?: string): void {
  if (token) RUN_TOKENS.set(resolve(root), token)
  else RUN_TOKENS.delete(resolve(root))
}

export function runTokenOf(root: string): string | undefined {
  return RUN_TOKENS.get(resolve(root))
}
