import { vaultGet } from '../cloud/vault-requests.ts'
import { type HeadWeight, headWeight, keptWeight, unknownSizeVerdict } from '../downloads/download-verdict.ts'

/** Why a clone that is running may not go on. */
export type SizeStop =
  | { code: 'no_room'; bytes: number; free: number; words?: string }
  | { code: 'over_limit'; bytes: number; limit: number }

export type SizeWatch = {
  /** Stops the clone. */
  signal: AbortSignal
  stop?: SizeStop
  weight?: HeadWeight
  note?: string
  /** Ends the weighing when the clone has ended. */
  end(): void
}

type Room = {
  free: number | null
  disk: number | null
  /** What was fetched before, of a clone that is carried on. */
  fetched: number
  limit: number | null
}

/** Weighs a project as it is cloned, and stops the clone once it is known not to fit. */
export function watchSize(
  weigh: (signal: AbortSignal) => Promise<HeadWeight | null>,
  { free, disk, fetched, limit }: Room,
  unknownNote: string,
): SizeWatch {
  const cloning = new AbortController()
  const weighing = new AbortController()
  const watch: SizeWatch = { signal: cloning.signal, end: () => weighing.abort() }
  const stop = (why: SizeStop) => {
    watch.stop = why
    cloning.abort()
  }
  void weigh(weighing.signal).then(weight => {
    if (weighing.signal.aborted) return
    if (!weight) {
      const verdict = unknownSizeVerdict(free, disk)
      if (verdict.go) watch.note = unknownNote
      else stop({ code: 'no_room', bytes: 0, free: verdict.free, words: verdict.error })
      return
    }
    watch.weight = weight
    const { bytes } = weight
    if (free !== null && Math.max(0, bytes - fetched) > free) stop({ code: 'no_room', bytes, free })
    else if (limit !== null && bytes > limit) stop({ code: 'over_limit', bytes, limit })
  })
  return watch
}

/** Weighs the chosen folders and files of a project's newest save. */
export async function weighKept(
  repository: string,
  entries: readonly { path: string }[],
  signal: AbortSignal,
): Promise<HeadWeight | null> {
  const save = (await headWeight(repository, signal))?.signature
  if (!save) return null
  const bytes = await keptWeight(route => vaultGet(repository, route, signal), save, entries)
  return bytes === null ? null : { own: bytes, bytes, subprojects: [], signature: save }
}
