import { eventList } from '../../base/event-list.ts'
import type { SentSoFar } from '../engine/output/push-output.ts'
import { cameSoFar } from '../engine/output/sync-output.ts'

// How far long work is, and what it waits for. Whoever shows that loads none of the work.

export type PushProgress = Partial<SentSoFar> & {
  path: string
  phase: 'sending' | 'sent' | 'failed'
  error?: string
}

const pushProgressWatchers = eventList<[event: PushProgress]>()
export const onPushProgress = pushProgressWatchers.on
export const tellPushProgress = pushProgressWatchers.tell

export type PublishProgress = {
  path: string
  phase: 'saving' | 'pushing' | 'linking' | 'checking' | 'done' | 'failed'
  /** Fragments pushed, of how many. */
  complete?: number
  count?: number
  /** As the engine writes them. */
  bytesDone?: string
  bytesTotal?: string
  /** Files the share link serves. */
  files?: number
  error?: string
}

const publishWatchers = eventList<[event: PublishProgress]>()
export const onPublishProgress = publishWatchers.on
export const tellPublish = publishWatchers.tell

export type SwitchProgress = {
  path: string
  branch: string
  phase: 'moving' | 'failed' | 'done'
  files: number
  total: number
  bytesDone: number
  bytesTotal: number
  /** The last file the engine named. */
  last?: string
  error?: string
}

const switchWatchers = eventList<[event: SwitchProgress]>()
export const onSwitchProgress = switchWatchers.on
export const tellSwitchProgress = switchWatchers.tell

/** How many bytes of how many have come from the cloud, or are in the history of a folder that becomes a project. */
export type SoFar = { doing: 'getting' | 'saving'; done: number; total: number }

const soFar = new Map<string, SoFar>()
const soFarWatchers = eventList<[soFar: SoFar]>()
export const onSoFar = soFarWatchers.on
export const soFarOf = (root: string): SoFar | undefined => soFar.get(root)

/** Notes how far the work on a project is, until nothing is given: then that has ended. */
export function noteSoFar(root: string, now?: SoFar): void {
  if (!now) return void soFar.delete(root)
  soFar.set(root, now)
  soFarWatchers.tell(now)
}

/** Notes from the lines of a transfer how much of what it brings to a project has come, until `end`. */
export function notingWhatComes(root: string): { hear(line: string): void; end(): void } {
  const cameNow = cameSoFar()
  return {
    hear(line) {
      const came = cameNow(line)
      if (came?.total) noteSoFar(root, { doing: 'getting', ...came })
    },
    end: () => noteSoFar(root),
  }
}

const TELL_WAIT_AFTER_MS = 1000

const waits = eventList<[what: string | undefined]>()

/** Hears what an operation waits for, and of the end of that wait. */
export const onWait = waits.on

/** Tells what is waited for once that takes longer than a moment. Answers what ends the wait. */
export function beginWait(what: string): () => void {
  let told = false
  const timer = setTimeout(() => {
    told = true
    waits.tell(what)
  }, TELL_WAIT_AFTER_MS).unref()
  return () => {
    clearTimeout(timer)
    if (told) waits.tell(undefined)
    told = false
  }
}
