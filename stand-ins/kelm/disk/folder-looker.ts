import { readdirSync } from 'node:fs'
import { parentPort } from 'node:worker_threads'
import { printOfFolder } from './folder-print.ts'
import { type Ahead, OPEN, STILL, STILL_WITHOUT_FOLDERS, TAKEN } from './look-ahead.ts'

// This is the program of a thread of its own: the folders of a large project are looked at by several at once.
parentPort?.on('message', lookFromTheLast)

function lookFromTheLast({ root, folders, answers }: Ahead): void {
  for (let at = folders.length - 1; at >= 0; at--) {
    if (Atomics.compareExchange(answers, at, OPEN, TAKEN) !== OPEN) continue
    const [folder, still] = folders[at]!
    const place = folder === '' ? `${root}/` : `${root}/${folder}/`
    try {
      const entries = readdirSync(place, { withFileTypes: true })
      if (!still.endsWith(` ${printOfFolder(place, entries).print}`)) continue
      Atomics.store(answers, at, entries.some(entry => entry.isDirectory()) ? STILL : STILL_WITHOUT_FOLDERS)
    } catch {
      // The scan finds out itself what is the matter.
    }
  }
}
