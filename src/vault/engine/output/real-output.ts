const SIZE = String.raw`\d+(?:\.\d{2})? (?:bytes|KiB|MiB|GiB)`
const SYNCING = String.raw`\[Debug\] Syncing \d+/\d+ files(?:, ${SIZE}/${SIZE})?(?:, \d+/\d+ deleted)?(?:, \d+ merged)?(?:, \d+ conflicted)?`
const PUSHING = String.raw`\[Debug\] Push \d+/\d+ fragment\(s\)(?:, ${SIZE}/${SIZE})?`
const PROGRESS = new RegExp(`^(?:${SYNCING}|${PUSHING})`)

/** What a progress line says besides its progress: the engine may put real output right behind it, on the same line. */
export function realOutput(line: string): string {
  let rest = line
  while (PROGRESS.test(rest)) rest = rest.replace(PROGRESS, '')
  return rest.startsWith('[Debug]') ? '' : rest
}
