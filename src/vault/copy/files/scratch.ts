import { randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { entriesOf } from '../../../base/files-and-folders.ts'
import { recordedPidAlive } from '../../../base/process-alive.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { isRecent } from '../../../base/times.ts'

const SCRATCH = '.quarn/velloran-tmp'

const LEFT_BEHIND_MS = 24 * 60 * 60 * 1000

/** An operation on many files asks for a path for each: the folder is not read every time. */
const SWEEP_EVERY_MS = 60 * 60 * 1000

/** Under these tags a process that died may have left a person's only copy of an edit, or the place of one: never swept. */
const PRECIOUS = /^(rewound|unplaced)-/

const sweptAt = new Map<string, number>()

/** A fresh path of the caller's own in the copy's scratch folder; nothing lies there yet. */
export function tmpIn(root: string, tag: string): string {
  const folder = join(root, SCRATCH)
  const isOld = mkdirSync(folder, { recursive: true }) === undefined
  if (isOld && !isRecent(sweptAt.get(folder) ?? 0, SWEEP_EVERY_MS)) {
    // In a folder that somebody sent, a link there could lead to anything of the person's.
    sweep(savedPlace(root, SCRATCH))
    sweptAt.set(folder, Date.now())
  }
  return join(folder, `${tag}-${process.pid}-${Date.now()}-${randomBytes(6).toString('hex')}`)
}

/** Removes what lies at paths that `tmpIn` gave. Other operations' scratch files stay. */
export function dropTmp(...paths: string[]): void {
  for (const path of paths) {
    if (!isScratch(path)) throw new Error(`${path} is no scratch file`)
    try {
      rmSync(path, { recursive: true, force: true })
    } catch {}
  }
}

/** Gives a scratch file for as long as the work with it takes. */
export async function withScratch<Answer>(
  root: string,
  tag: string,
  work: (scratch: string) => Promise<Answer> | Answer,
): Promise<Answer> {
  const scratch = tmpIn(root, tag)
  try {
    return await work(scratch)
  } finally {
    dropTmp(scratch)
  }
}

export function isScratch(path: string): boolean {
  return dirname(path).replaceAll('\\', '/').endsWith(SCRATCH)
}

/** What lies at the paths that `tmpIn` gave to processes which have ended since. */
export function leftBehind(root: string, tag: string): string[] {
  const folder = join(root, SCRATCH)
  return entriesOf(folder).flatMap(({ name }) => {
    const [, given, pid, at] = /^(.+)-(\d+)-(\d{13})-[0-9a-z]+$/.exec(name) ?? []
    return given === tag && !recordedPidAlive(Number(pid), Number(at)) ? [join(folder, name)] : []
  })
}

/** What a killed process left behind goes after a day. */
function sweep(folder: string): void {
  for (const name of readdirSync(folder)) {
    const madeAt = Number(/-(\d{13})-[0-9a-z]+$/.exec(name)?.[1] ?? Number.NaN)
    if (PRECIOUS.test(name) || !(Date.now() - madeAt > LEFT_BEHIND_MS)) continue
    rmSync(join(folder, name), { recursive: true, force: true })
  }
}
