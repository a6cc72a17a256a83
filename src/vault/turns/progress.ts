import { eventList } from '../../base/event-list.ts'
import type { SentSoFar } from '../engine/output/push-output.ts'
import { runtime, type SoFar } from './runtime.ts'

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

const soFarWatchers = eventList<[soFar: SoFar]>()
export const onSoFar = soFarWatchers.on

/** Notes on a project how far the work on it is, until nothing is given: then that has ended. */
export function noteSoFar(root: string, soFar?: SoFar): void {
  const project = runtime.get(root)
  if (project && soFar) project.soFar = soFar
  else delete project?.soFar
  if (soFar) soFarWatchers.tell(soFar)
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
