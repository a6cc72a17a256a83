/** The hex SHA-256 of a file's bytes, or null when it cannot be read. */
export function fileSha256(path: string): string | null {
  throw new Error(`not built: ${path}`)
}
