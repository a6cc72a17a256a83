/** Where the engine program lies, or null. */
export function kelmBinaryPath(): string | null {
  return null
}
