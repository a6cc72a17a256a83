import type { Ended } from '../../base/run-program.ts'
import { powerShell, powerShellText } from '../../base/run-program.ts'
import { surroundings } from './surroundings.ts'

export type ElevatedRun = { ok: true } | { ok: false; error: string }

/** How our scripts end when they could not do all. */
export const FILES_LEFT = 21
export const NOT_RUNNING = 22
const FAULTS: Record<number, string> = {
  [FILES_LEFT]: 'Some files of the search engine could not be replaced or deleted. Try again in a moment.',
  [NOT_RUNNING]: 'The search service did not start again. Restart the computer, or try again.',
}

/** Runs a script with administrator rights, which Windows asks the person for, and tells what came of it. */
export async function runElevatedPowerShell(script: string): Promise<ElevatedRun> {
  const { status, errors, failure } = await launchElevated(script)
  if (failure !== undefined) return { ok: false, error: `Couldn't spawn PowerShell: ${failure}` }
  if (status === 0) return { ok: true }
  const declined = `PowerShell exited with code ${status}. Most likely you declined the UAC prompt. Try again and click Yes when Windows asks for permission.`
  return { ok: false, error: FAULTS[status ?? 0] ?? (errors.trim() || declined) }
}

/** The script goes as one encoded word, so that nothing of it is read on the way. */
export async function launchElevated(script: string, limitMs?: number): Promise<Ended> {
  const encoded = Buffer.from(script, 'utf16le').toString('base64')
  console.log(`[Repair] Launching elevated PS (script=${script.length}B, encoded=${encoded.length}B)`)
  const words = ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-EncodedCommand', encoded]
  const list = words.map(powerShellText).join(',')
  const start = `Start-Process powershell.exe -Verb RunAs -Wait -PassThru -WindowStyle Hidden -ArgumentList @(${list})`
  const launcher = `$ErrorActionPreference = 'Stop'; exit (${start}).ExitCode`
  const ended = await surroundings().run(powerShell(launcher), limitMs)
  const said = (text: string) => text.trim().slice(0, 200)
  if (ended.failure !== undefined) console.log(`[Repair] PS launcher spawn error: ${ended.failure}`)
  else
    console.log(
      `[Repair] PS launcher exited code=${ended.status} stdout=${said(ended.out)} stderr=${said(ended.errors)}`,
    )
  return ended
}
