export type May = { delete: boolean; access: boolean; rename: boolean; people: boolean }

export const MAY_ALL: Readonly<May> = { delete: true, access: true, rename: true, people: true }
export const MAY_NONE: Readonly<May> = { delete: false, access: false, rename: false, people: false }

/** How long a kept rung counts as recent for a push. */
export const RUNG_KEPT_MS = 3_600_000

/** What the signed-in person may do on a project. */
export type Rung = {
  ok: boolean
  rung: 'read' | 'write' | null
  manages: boolean
  may: May
  /** The site said so just now. */
  live: boolean
  /** The project is on this machine only. */
  local: boolean
  asOf: number | null
  region?: string
  /** Kept, and young enough for the caller. */
  recent?: true
  error?: string
}

export type People =
  | {
      ok: true
      role: unknown
      runs: boolean
      repositoryId: string
      team: unknown
      publicLink: boolean
      people: unknown[]
    }
  | { ok: false; people: []; error: string }

export type Protection =
  | { ok: true; protected: boolean; people: unknown[]; badges: unknown[]; you?: boolean }
  | { ok: false; error: string; code?: string }

export type ProtectionChange = 'off' | { people?: string[]; badges?: string[] }

export function asMay(value: unknown): May {
  const given = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>
  return {
    delete: given.delete === true,
    access: given.access === true,
    rename: given.rename === true,
    people: given.people === true,
  }
}

export function hostedAccess(_folder: string): Promise<{ publicLink: boolean } | null> {
  throw new Error('not built yet')
}

/** Who can open a project. */
export function projectPeople(_folder: string): Promise<People> {
  throw new Error('not built yet')
}

/** The person's level on a project: asked of the site, or the answer it last gave. */
export function myRung(_folder: string, _options?: { maxAgeMs?: number; timeoutMs?: number }): Promise<Rung> {
  throw new Error('not built yet')
}

/** Reads or changes who may push a project's main branch. */
export function projectProtect(_folder: string, _change?: ProtectionChange): Promise<Protection> {
  throw new Error('not built yet')
}
