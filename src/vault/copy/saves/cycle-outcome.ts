import { lastLine } from '../../../base/texts.ts'
import type { KelmResult } from '../../engine/kelm-result.ts'
import type { SaveMade } from '../../engine/output/commit-output.ts'
import type { Unsavable } from '../../engine/output/unsavable.ts'
import { endOwedPush, noteStatus, type ProjectRuntime } from '../../turns/runtime.ts'
import type { WaitingClash } from '../clashes/merging/detect-conflict.ts'
import { type MassDeleteRefused, massDeleteWords } from './mass-delete.ts'

/** What a version cycle came to. */
export type CycleOutcome =
  | {
      outcome: 'saved'
      /** The save, or the last of several; absent when the engine did not name it. */
      save?: SaveMade | undefined
      /** Into how many saves it was cut. */
      parts: number
      unsavable: Unsavable[]
      /** The project sends its saves by itself: this one is sent once others have the copy again. */
      toSend?: boolean
      /** Why a push that the project wants did not go through. */
      notSent?: string | undefined
      /** What the push after it met. */
      clash?: WaitingClash | undefined
      /** Tells where files went that were in the way as the copy came up to its newest save. */
      aside?: string | undefined
    }
  | { outcome: 'nothing'; unsavable: Unsavable[] }
  | MassDeleteRefused
  /** Nothing was saved before the clash is settled. */
  | { outcome: 'clash'; clash: WaitingClash }
  | { outcome: 'failed'; error: string }

export function failed(error: string): CycleOutcome {
  return { outcome: 'failed', error }
}

export function couldNotSave({ out }: KelmResult): CycleOutcome {
  return failed(`could not save: ${lastLine(out, 200)}`)
}

/** Whether every change is saved and no clash waits. */
export function isAllSaved(cycle: CycleOutcome): boolean {
  return cycle.outcome === 'nothing' || (cycle.outcome === 'saved' && !cycle.clash)
}

/** Leaves what a cycle came to in the project's runtime record, for whoever shows the project. */
export function noteOutcome(root: string, project: ProjectRuntime, cycle: CycleOutcome): void {
  const { outcome } = cycle
  const isSaved = outcome === 'saved'
  project.lastSave = isSaved ? cycle.save : undefined
  project.lastParts = isSaved && cycle.parts > 1 ? cycle.parts : undefined
  project.unsavable = isSaved || outcome === 'nothing' ? cycle.unsavable : undefined
  project.refusal = outcome === 'refused' ? { code: 'mass_delete', deleting: cycle.deleting, of: cycle.of } : undefined
  if (isSaved && !cycle.clash) notePush(project, cycle.notSent)
  if (isAllSaved(cycle)) noteStatus(project, 'ready', project.pushPending ? project.detail : undefined)
  else if (outcome === 'failed') noteStatus(project, 'error', cycle.error)
  else if (outcome === 'refused') noteStatus(project, 'error', massDeleteWords(root, cycle.deleting, cycle.of))
}

/** Leaves there whether a save that was made waits to be sent, with why. */
export function notePush(project: ProjectRuntime, notSent: string | undefined): void {
  project.lastVersionAt = Date.now()
  if (notSent === undefined) return void endOwedPush(project)
  project.pushPending = true
  project.isOwedBySelf = true
  project.detail = notSent
}
