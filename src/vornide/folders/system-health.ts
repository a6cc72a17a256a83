/*
 * Gathers four measurements side by side and joins them into one answer, with zeros or a fallback
 * where a figure can't be had. Memory of the application comes from the caller's process list or,
 * without one, from a walk through the process tree. On Windows a slower PowerShell measurement
 * runs behind the answer and leaves its result in module state, so a call reports what an earlier
 * one measured.
 */
import { readdir, readFile, stat, statfs } from 'node:fs/promises'
import { freemem, totalmem } from 'node:os'
import { join } from 'node:path'
import { powerShell } from '../../base/run-program.ts'
import { MIB } from '../../base/sizes.ts'
import { isRecent } from '../../base/times.ts'
import type { Facts } from '../../desktop/desktop.ts'
import { engineDataDir, engineSystemDir } from '../../install/install-identity.ts'
import { getHobnarlStatus } from '../service/content-index.ts'
import { surroundings } from '../service/surroundings.ts'

const MOST_FILES = 20_000
const PRIVATE_TTL_MS = 4000

type SystemHealth = {
  service: { ramMB: number; indexBytes: number; vramMB: 0; state: string; fileCount: number }
  electron: { ramMB: number; processes: number }
  system: { ramTotalMB: number; ramUsedMB: number; diskTotalBytes: number; diskFreeBytes: number }
}

/** What the search service, the application and the computer take and have left. */
export async function systemHealth(facts: Pick<Facts, 'processes'> = {}): Promise<SystemHealth> {
  const [service, indexBytes, electron, disk] = await Promise.all([
    serviceHealth(),
    indexSize(),
    applicationHealth(facts),
    diskSpace(),
  ])
  return {
    service: { ...service, indexBytes, vramMB: 0 },
    electron,
    system: {
      ramTotalMB: Math.round(totalmem() / MIB),
      ramUsedMB: Math.round((totalmem() - freemem()) / MIB),
      ...disk,
    },
  }
}

async function serviceHealth(): Promise<{ ramMB: number; state: string; fileCount: number }> {
  try {
    const { state, fileCount, memoryMB } = await getHobnarlStatus()
    // `||` and not `??`, so that a private figure of 0 also falls back to the working set. The
    // values count as megabytes already and are only rounded.
    return { ramMB: Math.round(memoryMB?.privateBytes || memoryMB?.workingSet || 0), state, fileCount }
  } catch {
    return { ramMB: 0, state: 'unknown', fileCount: 0 }
  }
}

async function indexSize(): Promise<number> {
  if (surroundings().platform !== 'win32') return 0
  const files = ['vornide.cache', 'trigram.bin'].map(name => sizeOf(join(engineDataDir(), name)))
  const sizes = await Promise.all([...files, getDirSize(join(engineSystemDir(), 'hobnarl'))])
  return sizes.reduce((sum, size) => sum + size, 0)
}

/** The bytes of the files in a folder and below, of the first 20,000 that are met. */
async function getDirSize(folder: string): Promise<number> {
  // The loop below also visits folders pushed while it runs, so this list is the queue of a walk,
  // level by level, without recursion.
  const folders = [folder]
  let bytes = 0
  let files = 0
  for (const place of folders) {
    for (const entry of await readdir(place, { withFileTypes: true }).catch(() => [])) {
      // Ends the whole walk, not just this folder, and gives the sum so far: a lower bound for a
      // larger tree.
      if (files >= MOST_FILES) return bytes
      const path = join(place, entry.name)
      // A symbolic link is neither a directory nor a file to these entries, so links are not
      // followed and can't lead the walk in a circle.
      if (entry.isDirectory()) folders.push(path)
      if (!entry.isFile()) continue
      files++
      bytes += await sizeOf(path)
    }
  }
  return bytes
}

const sizeOf = async (path: string) => (await stat(path).catch(() => undefined))?.size ?? 0

async function diskSpace(): Promise<{ diskTotalBytes: number; diskFreeBytes: number }> {
  // The backslash matters: `C:` alone means the current folder on that drive, `C:\` its root.
  const root = surroundings().platform === 'win32' ? `${process.env.SystemDrive || 'C:'}\\` : '/'
  const space = await statfs(root).catch(() => undefined)
  if (!space) return { diskTotalBytes: 0, diskFreeBytes: 0 }
  return { diskTotalBytes: space.blocks * space.bsize, diskFreeBytes: space.bfree * space.bsize }
}

async function applicationHealth(facts: Pick<Facts, 'processes'>): Promise<SystemHealth['electron']> {
  // Only a missing list leads to the fallback; an empty one is kept and counts as 0 processes.
  const processes = facts.processes?.() ?? (await ownProcesses())
  // Not awaited, so the page needn't wait for PowerShell. The line below still sees the previous
  // figure, or 0 before the first success, and then takes the plain sum.
  void refreshPrivateWorkingSetMB(processes.map(one => one.id))
  const bytes = processes.reduce((sum, one) => sum + one.bytes, 0)
  return { ramMB: privateSet.ramMB || Math.round(bytes / MIB), processes: processes.length }
}

let privateSet = { ramMB: 0, at: 0 }
let measuring = false

/** Windows counts memory that processes share once for each; what is theirs alone takes it a while to tell. */
async function refreshPrivateWorkingSetMB(ids: number[]): Promise<void> {
  const { platform, run } = surroundings()
  // One measurement at a time, and none while the last good one is fresh, however often the page
  // asks.
  if (platform !== 'win32' || ids.length === 0 || measuring || isRecent(privateSet.at, PRIVATE_TTL_MS)) return
  measuring = true
  const script = `$ids=@(${ids.join(',')}); $s=(Get-CimInstance Win32_PerfFormattedData_PerfProc_Process | Where-Object { $ids -contains $_.IDProcess } | Measure-Object -Property WorkingSetPrivate -Sum).Sum; [math]::Round($s/1MB)`
  const { status, out } = await run(powerShell(script), 6000)
  measuring = false
  const ramMB = Number.parseInt(out.trim(), 10)
  // Output that is no number gives NaN, which fails `> 0`. After a failure the old figure and its
  // time stay, so the next call may try again at once.
  if (status === 0 && ramMB > 0) privateSet = { ramMB, at: Date.now() }
}

const PAGE_BYTES = 4096

/** This process and all that it started, as far as they run, with the memory that each holds. */
async function ownProcesses(): Promise<{ id: number; bytes: number }[]> {
  const own = { id: process.pid, bytes: process.memoryUsage.rss() }
  // Only Linux tells all processes without another program.
  const ids = process.platform === 'linux' ? (await readdir('/proc')).filter(name => /^\d+$/.test(name)) : []
  const all = (await Promise.all(ids.map(readProcess))).flat()
  const found = [own]
  // Children are added to the list being looped over, so their own children are found in turn:
  // with 11 started by 10 and 12 by 11, own process 10 yields 10, 11, 12.
  for (const { id } of found) found.push(...all.filter(one => one.parent === id))
  return found.map(({ id, bytes }) => ({ id, bytes }))
}

async function readProcess(id: string) {
  // A process may end between the listing and this read; its empty text then yields no entry.
  const text = await readFile(`/proc/${id}/stat`, 'utf8').catch(() => '')
  // The program's name, in brackets, may hold anything.
  const fields = text.slice(text.lastIndexOf(')') + 2).split(' ')
  // Counting starts after the name, at the state: in `12 (a) b) S 10 …` field 0 is `S` and field 1
  // the parent, 10. Field 21 counts resident pages, so 250 pages make 1,024,000 bytes.
  return text ? [{ id: Number(id), parent: Number(fields[1]), bytes: Number(fields[21]) * PAGE_BYTES }] : []
}
