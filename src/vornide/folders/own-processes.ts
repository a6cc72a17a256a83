import { readdir, readFile } from 'node:fs/promises'

const PAGE_BYTES = 4096

/** This process and all that it started, as far as they run, with the memory that each holds. */
export async function ownProcesses(): Promise<{ id: number; bytes: number }[]> {
  const own = { id: process.pid, bytes: process.memoryUsage.rss() }
  // Only Linux tells all processes without another program.
  const ids = process.platform === 'linux' ? (await readdir('/proc')).filter(name => /^\d+$/.test(name)) : []
  const all = (await Promise.all(ids.map(readProcess))).flat()
  const found = [own]
  for (const { id } of found) found.push(...all.filter(one => one.parent === id))
  return found.map(({ id, bytes }) => ({ id, bytes }))
}

async function readProcess(id: string) {
  const text = await readFile(`/proc/${id}/stat`, 'utf8').catch(() => '')
  // The program's name, in brackets, may hold anything.
  const fields = text.slice(text.lastIndexOf(')') + 2).split(' ')
  return text ? [{ id: Number(id), parent: Number(fields[1]), bytes: Number(fields[21]) * PAGE_BYTES }] : []
}
