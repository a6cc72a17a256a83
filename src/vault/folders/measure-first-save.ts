import { join } from 'node:path'
import { fileSize } from '../../base/files-and-folders.ts'
import { inSteps } from '../../base/pause.ts'
import { DOT } from '../engine/vault-paths.ts'
import { neverSharedTest } from '../never-share/is-never-shared.ts'
import { filesByFolder } from '../never-share/local-walk.ts'
import type { PathTest } from '../rules/never-share-rules.ts'
import { noteSoFar } from '../turns/progress.ts'

const LOOK_MS = 1000

/**
 * Tells how much of a new project's files its history holds while they are taken in. The engine does not say, but that grows
 * by them; what it packs closely is through sooner than this tells.
 */
export async function measuringFirstSave<Answer>(root: string, takeIn: () => Promise<Answer>): Promise<Answer> {
  const history = join(root, DOT)
  const before = await bytesIn(history)
  let total: number | undefined
  let isLooking = false
  let hasEnded = false
  const looks = setInterval(async () => {
    // In a large project one look takes longer than the time between two.
    if (isLooking) return
    isLooking = true
    total ??= await bytesIn(root, neverSharedTest(root)).catch(() => 0)
    const done = Math.min(total, (await bytesIn(history)) - before)
    if (total > 0 && !hasEnded) noteSoFar(root, { doing: 'saving', done, total })
    isLooking = false
  }, LOOK_MS)
  try {
    return await takeIn()
  } finally {
    hasEnded = true
    clearInterval(looks)
    noteSoFar(root)
  }
}

async function bytesIn(folder: string, isLeftOut: PathTest = () => false): Promise<number> {
  let bytes = 0
  await inSteps(filesByFolder(folder, '', isLeftOut), files => {
    for (const file of files) bytes += fileSize(join(folder, file))
  })
  return bytes
}
