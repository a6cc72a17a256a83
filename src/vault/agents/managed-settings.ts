import { posix, win32 } from 'node:path'
import { readJsonOr } from '../../base/json-file.ts'
import { asFields } from '../../base/json-of.ts'

/** Claude Code's settings for everybody on this machine, or null. */
export function claudeManaged(): Record<string, unknown> | null {
  const held = readJsonOr<unknown>(managedFile(), null)
  return held === null ? null : asFields(held)
}

/** Whether those settings leave the person no hooks. */
export function hooksManagedAway(managed: Record<string, unknown> | null): boolean {
  return managed?.disableAllHooks === true || managed?.allowManagedHooksOnly === true
}

/** Whether those settings keep hooks from calling this machine's service. */
export function httpRefused(managed: Record<string, unknown> | null, port: number): boolean {
  const reachesUs = (address: unknown) =>
    typeof address === 'string' &&
    /127\.0\.0\.1|localhost/.test(address) &&
    (address.includes('*') || address.includes(String(port)))
  return Object.entries(managed ?? {}).some(
    ([name, allowed]) => /hook/i.test(name) && /url/i.test(name) && Array.isArray(allowed) && !allowed.some(reachesUs),
  )
}

function managedFile(): string {
  if (process.platform === 'win32') {
    return win32.join(process.env.ProgramData || 'C:\\ProgramData', 'ClaudeCode', 'managed-settings.json')
  }
  const folder = process.platform === 'darwin' ? '/Library/Application Support/ClaudeCode' : '/etc/claude-code'
  return posix.join(folder, 'managed-settings.json')
}
