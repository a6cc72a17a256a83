import { jsonOf } from '../../base/json-of.ts'
import { powerShell } from '../../base/run-program.ts'
import { surroundings } from '../service/surroundings.ts'

const SCRIPT =
  "Get-Volume | Where-Object { $_.DriveLetter -ne $null } | Select-Object DriveLetter, FileSystemLabel, @{Name='Size';Expression={[int64]$_.Size}}, @{Name='SizeRemaining';Expression={[int64]$_.SizeRemaining}} | ConvertTo-Json -Compress"

type Drive = { letter: string; label: string; total: number; used: number }
type Volume = { DriveLetter: string; FileSystemLabel?: string; Size?: number; SizeRemaining?: number }

/** The lettered drives of a Windows computer with their sizes in bytes; an empty card reader is none. */
export async function listDrives(): Promise<Drive[]> {
  const { platform, run } = surroundings()
  if (platform !== 'win32') return []
  const { status, out } = await run(powerShell(SCRIPT))
  // One drive comes by itself, without a list.
  const volumes = status === 0 ? [jsonOf(out.trim()) ?? []].flat() : []
  return (volumes as Volume[])
    .map(volume => {
      const total = Number(volume.Size) || 0
      const used = total - (Number(volume.SizeRemaining) || 0)
      return { letter: `${volume.DriveLetter}:`, label: volume.FileSystemLabel ?? '', total, used }
    })
    .filter(drive => drive.total > 0)
    .sort((a, b) => a.letter.localeCompare(b.letter))
}
