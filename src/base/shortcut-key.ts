/**
 * The key that a shortcut means. One that writes another script or an accent is known by its place: "S" on a Russian
 * keyboard is where others have it.
 */
export function shortcutKey({ key, code }: { key: string; code: string }): string {
  if (key.length > 1 || key < '\x80') return key
  return /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? (code === 'Comma' ? ',' : key)
}
