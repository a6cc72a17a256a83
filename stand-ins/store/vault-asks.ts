import type { Branch } from './branches.ts'

/** Every request of the engine goes to an address that begins so. */
export const TRANSFER_PREFIX = '/v1/engine/'

/** What a request asks: the first frame of its body. The saves or the content that it brings follow. */
export type Ask = {
  repository?: string
  address?: string
  /** `learn`: branches whose saves are wanted (by id or name), single saves, and what the asker holds. */
  branches?: string[] | 'all'
  saves?: string[]
  have?: string[]
  /** `pieces`: what is wanted, each with the number of parts after the first that are there already. */
  pieces?: [hash: string, parts: number][]
  /** `pieces` of a new copy: the file list whose whole content is wanted. */
  content?: string
  offer?: Offer
  /** `pieces`: the asker knows slices. */
  slices?: true
  /** `land`: content that was erased from the history before it was ever sent. */
  erased?: string[]
}

/** The first answer to `learn`; the records follow. */
export type Learnt = { repository: string; branches: Branch[]; saves: string[] }
/** The first answer to `pieces`; they follow. */
export type Coming = { pieces: number; bytes: number }
/** The answer to an offer that may land: what is still to come, and how many saves the branch gains. */
export type Wanted = {
  wanted: [hash: string, parts: number][]
  behind: number
  /** The vault knows slices: it can be asked which it lacks. */
  slices?: true
}
/** The answer to any offer; `lost` names saves that the asker counted on and the vault does not have. */
export type Offered =
  ((Wanted | { outcome: 'refused'; message: string }) & { latest?: string | undefined }) | { lost: string[] }

/** A push as the engine offers it. */
export type Offer = {
  branch: { id: string; name: string; start: { branch: string; save: string } | undefined }
  head: string
  /** Let the vault merge when the branch has moved on; without it such a push is refused. */
  mayMerge: boolean
  /** Take a branch although the save it began at is not on its parent here. */
  unchecked: boolean
  /** Erased paths that may come back; true for any. */
  bringBack: string[] | true
}

export type PushAnswer =
  | { outcome: 'nothing' | 'pushed' | 'merged' | 'accepted'; branch: string; latest: string }
  | { outcome: 'refused'; message: string }
