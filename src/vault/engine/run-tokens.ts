import { resolve } from 'node:path'

const tokens = new Map<string, string>()

/** Presets the vault token of every online run in a folder; without a token the preset ends. */
export function setRunToken(folder: string, token?: string): void {
  if (token) tokens.set(resolve(folder), token)
  else tokens.delete(resolve(folder))
}

export function runTokenOf(folder: string): string | undefined {
  return tokens.get(resolve(folder))
}
