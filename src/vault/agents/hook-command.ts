import { stableRun } from '../../install/appimage-shims.ts'
import { installedQuarn } from '../../install/installed-quarn.ts'
import { needsRunAsScript, RUN_AS_SCRIPT } from '../../install/run-as-script.ts'

/** The program that agents' hooks run, with its first words; null when this machine has none. */
export function hookCommand(
  cliScript: string | null,
  inDesktop = needsRunAsScript(),
  platform: NodeJS.Platform = process.platform,
): string[] | null {
  const tool = installedQuarn()
  if (tool) return [tool, 'share']
  if (!cliScript) return null
  const { execPath, script } = stableRun(cliScript) ?? { execPath: process.execPath, script: cliScript }
  if (!inDesktop) return [execPath, script]
  return platform === 'win32' ? null : ['/usr/bin/env', `${RUN_AS_SCRIPT}=1`, execPath, script]
}
