import { resolve } from 'node:path'
import { asFields, asList, recordsWith } from '../../base/json-of.ts'
import { isRecent } from '../../base/times.ts'
import { askSite } from '../cloud/ask-site.ts'
import { apiOrigin, keptOrigins } from '../cloud/origins.ts'
import { isRegion, type Region } from '../cloud/regions.ts'
import { forgetVaultJwt } from '../cloud/vault-tokens.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import type { May } from './project-record.ts'
import { changeProject, type ProjectRecord, recordAt } from './projects-file.ts'

const RUNG_TIMEOUT_MS = 3000

/** How long a kept rung counts as recent for a push. */
export const RUNG_KEPT_MS = 3_600_000

const MAY_ALL: Readonly<May> = { delete: true, access: true, rename: true, people: true }
const MAY_NONE: Readonly<May> = { delete: false, access: false, rename: false, people: false }

/** The level of the signed-in person on a project, and what it lets them do. */
export type Rung = {
  /** False only when nothing at all is known; `error` then says why. */
  ok: boolean
  rung: 'read' | 'write' | null
  manages: boolean
  may: May
  /** The site said so just now. */
  live: boolean
  /** The project is on this machine only. */
  local: boolean
  asOf: number | null
  region?: Region
  /** The kept answer, young enough for the caller. */
  recent?: true
  error?: string
}

/**
 * The person's level on a project: asked of the site, or the answer it last gave when the site cannot be asked or that
 * answer is younger than `maxAgeMs`.
 */
export async function myRung(folder: string, options: { maxAgeMs?: number; timeoutMs?: number } = {}): Promise<Rung> {
  const root = resolve(folder)
  const record = recordAt(root)
  if (!record?.hostedUrl && !record?.vaultAt) {
    return { ok: true, rung: 'write', manages: true, may: MAY_ALL, live: true, local: true, asOf: null }
  }
  const kept = keptRung(record)
  if (kept && options.maxAgeMs !== undefined && isRecent(kept.asOf ?? 0, options.maxAgeMs)) {
    return { ...kept, recent: true }
  }
  const miss = (error: string): Rung =>
    kept ?? { ok: false, rung: null, manages: false, may: MAY_NONE, live: false, local: false, asOf: null, error }
  const repository = repoIdAt(root)
  if (!repository) return miss('this project has no repository yet')
  const asked = await askSite(`${apiOrigin()}/api/vault/role?repository=${repository}`, {
    timeoutMs: options.timeoutMs ?? RUNG_TIMEOUT_MS,
    signIn: 'sign in to ask',
  })
  if (!asked.ok) return miss(asked.error)
  const { said } = asked
  const role = roleIn(said.role)
  const manages = said.manages === true
  const may = asMay(said.may)
  const region = isRegion(said.region) ? said.region : undefined
  const at = Date.now()
  changeProject(root, project => {
    project.rung = { role, manages, may, at }
    if (region) project.region = region
  })
  return { ok: true, rung: role, manages, may, live: true, local: false, asOf: at, region }
}

function keptRung({ rung, region }: ProjectRecord): Rung | undefined {
  if (!rung) return undefined
  return {
    ok: true,
    rung: roleIn(rung.role),
    manages: rung.manages === true,
    may: asMay(rung.may),
    live: false,
    local: false,
    asOf: rung.at,
    ...(isRegion(region) ? { region } : {}),
  }
}

/** The rights in a cloud answer: only an exact yes counts. */
function asMay(value: unknown): May {
  const given = asFields(value)
  return {
    delete: given.delete === true,
    access: given.access === true,
    rename: given.rename === true,
    people: given.people === true,
  }
}

function roleIn(value: unknown): 'read' | 'write' | null {
  return value === 'read' || value === 'write' ? value : null
}

type People =
  | {
      ok: true
      role: unknown
      runs: boolean
      repositoryId: string
      team: unknown
      publicLink: boolean
      people: object[]
    }
  | { ok: false; people: []; error: string }

/** Who can open a project. */
export async function projectPeople(root: string): Promise<People> {
  const repository = repoIdAt(root)
  if (!repository) return { ok: false, people: [], error: 'this project has no repository yet' }
  const asked = await askSite(`${keptOrigins().auth}/api/vault/people?repository=${repository}`, {
    signIn: 'sign in to see who can open this',
  })
  if (!asked.ok) return { ok: false, people: [], error: asked.error }
  const { said } = asked
  return {
    ok: true,
    role: said.role,
    runs: Boolean(said.runs),
    repositoryId: repository,
    team: said.team ?? null,
    publicLink: said.publicLink === true,
    people: recordsWith(said.people),
  }
}

type Protection =
  | {
      ok: true
      protected: boolean
      people: unknown[]
      badges: unknown[]
      /** Whether the person asking is among those who may push main. */
      you?: boolean
    }
  | { ok: false; error: string; code?: string }

export type ProtectionChange = 'off' | { people?: string[]; badges?: string[] }

/** Reads, or changes, who may push a project's main branch. */
export async function projectProtect(root: string, change?: ProtectionChange): Promise<Protection> {
  const repository = repoIdAt(root)
  if (!repository) return { ok: false, error: 'this project has no repository yet: push it first (`quarn push`)' }
  const address = `${keptOrigins().auth}/api/vault/protect`
  const asked = await (change === undefined
    ? askSite(`${address}?repository=${repository}`)
    : askSite(address, { body: { repository, ...changeBody(change) } }))
  if (!asked.ok) return asked
  // The next engine run must carry a token minted under the new protection.
  if (change !== undefined) forgetVaultJwt(repository)
  const { said } = asked
  return {
    ok: true,
    protected: Boolean(said.protected),
    people: asList(said.people),
    badges: asList(said.badges),
    ...(typeof said.you === 'boolean' ? { you: said.you } : {}),
  }
}

function changeBody(change: ProtectionChange): object {
  return change === 'off' ? { off: true } : { people: change.people ?? [], badges: change.badges ?? [] }
}
