import { readdirSync } from 'node:fs'
import { parentPort } from 'node:worker_threads'
import { askDirectly, isFolder, lookIn } from './file-looks.ts'
import { printOfFolder } from './folder-print.ts'
import { type Ahead, OPEN, STILL, STILL_WITHOUT_FOLDERS, TAKEN } from './look-ahead.ts'

// This is the program of a thread of its own: the folders of a large project are looked at by several at once.
askDirectly()
parentPort?.on('message', lookFromTheLast)

function lookFromTheLast({ root, folders, answers }: Ahead): void {
  const parts = folders.split('\0')
  for (let at = answers.length - 1; at >= 0; at--) {
    if (Atomics.compareExchange(answers, at, OPEN, TAKEN) !== OPEN) continue
    const [folder, still] = [parts[at * 2]!, parts[at * 2 + 1]!]
    const place = folder === '' ? `${root}/` : `${root}/${folder}/`
    try {
      const names = readdirSync(place)
      const { print, looks } = printOfFolder(place, names)
      if (!still.endsWith(` ${print}`)) continue
      Atomics.store(answers, at, names.some((_, at) => isFolder(lookIn(looks, at)!)) ? STILL : STILL_WITHOUT_FOLDERS)
    } catch {
      // The scan finds out itself what is the matter.
    }
  }
}
