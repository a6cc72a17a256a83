import { readFileSync } from 'node:fs'
import { powerShell } from '../../base/power-shell.ts'

/**
 * Whether a process was started as a background service; null where its command line can't be read. Windows takes up to
 * a second for the answer, so that only `patiently` it is asked.
 */
export function runsService(pid: number, patiently = false, platform = process.platform): boolean | null {
  if (platform === 'win32' && !patiently) return null
  try {
    const line = commandLine(pid, platform).trim()
    // Windows says nothing of a process with more rights.
    return line === '' ? null : /\bservice run$/.test(line)
  } catch {
    return null
  }
}

function commandLine(pid: number, platform: NodeJS.Platform): string {
  if (platform === 'linux') return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
  // Loaded only here: it takes longer than all else that the quick commands load.
  const { execFileSync } = process.getBuiltinModule('node:child_process')
  const { program, args } =
    platform === 'win32'
      ? powerShell(`(Get-CimInstance Win32_Process -Filter 'ProcessId=${pid}').CommandLine`)
      : // Without `-ww` a Mac cuts it after 79 letters.
        { program: 'ps', args: ['-ww', '-o', 'command=', '-p', String(pid)] }
  return execFileSync(program, args, { encoding: 'utf8', windowsHide: true })
}
