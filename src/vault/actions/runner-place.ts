import { mkdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { isId } from '../../base/ids.ts'
import { readFields, writeJsonAtomic } from '../../base/json-file.ts'
import { asFields, asList } from '../../base/json-of.ts'
import type { Refused } from '../../base/refused.ts'
import { accountInForce, sendsFor } from '../cloud/credential.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'
import { otherHistoryWords } from '../projects/strange-history.ts'

/** What a runner serves and a secret belongs to: one project, by its repository id, or a whole team. */
export type RunnerPlace = { project: string } | { team: string }

/** A place as people and the page name it: a project also by its folder. */
export type AskedPlace = { project?: string; team?: string }

export const NOT_PUBLISHED: Refused = {
  ok: false,
  code: 'not_published',
  error: 'this project has no repository yet: push it first (`quarn push`)',
}

const TEAM_ID = /^[A-Za-z0-9_-]{1,128}$/

/** The place that is asked for; nothing for a project that is not published or a team that can't be one. */
export function runnerPlaceOf(asked: AskedPlace): RunnerPlace | null {
  if (asked.team !== undefined) return TEAM_ID.test(asked.team) ? { team: asked.team } : null
  const project = asked.project === undefined ? null : runProjectOf(asked.project)
  return project === null ? null : { project }
}

export const secretPlace = runnerPlaceOf

/** The repository id of a project named by its folder or by that id; nothing for one that is not in the cloud. */
export function runProjectOf(project: string): string | null {
  if (isId(project)) return project
  const root = resolve(project)
  const known = projectOf(projectsNow(), root)
  // The engine gives a copy its id long before the cloud hears of it.
  return (known && !known.vaultAt) || otherHistoryWords(root) ? null : repoIdAt(root)
}

/** The place in an address of the account API. */
export function placeQuery(place: RunnerPlace): string {
  return 'team' in place ? `team=${encodeURIComponent(place.team)}` : `project=${place.project}`
}

/** The places that this machine serves from start to start, in the order in which they were switched on. */
export function heldPlaces(dataDir: string): RunnerPlace[] {
  const { places } = readFields(fileIn(dataDir))
  return asList(places).flatMap((place: unknown): RunnerPlace[] => {
    const { project, team } = asFields(place)
    if (typeof project === 'string') return [{ project }]
    return typeof team === 'string' ? [{ team }] : []
  })
}

export function holdPlace(dataDir: string, place: RunnerPlace): void {
  write(dataDir, [...others(dataDir, place), place])
}

export function releasePlace(dataDir: string, place: RunnerPlace): void {
  const left = others(dataDir, place)
  if (left.length < heldPlaces(dataDir).length) write(dataDir, left)
  forgetAgreed(dataDir, place)
}

/** Whether the person said yes, on this computer and as this account, to running what a place asks for. */
export function isAgreed(dataDir: string, place: RunnerPlace): boolean {
  return asList(readFields(agreedIn(dataDir))[runnerKey(place)]).some(account => sendsFor(String(account)))
}

/** Whether anybody ever did; earlier versions kept only which places are served. */
export function wasAgreed(dataDir: string, place: RunnerPlace): boolean {
  return runnerKey(place) in readFields(agreedIn(dataDir))
}

export function keepAgreed(dataDir: string, place: RunnerPlace): void {
  if (isAgreed(dataDir, place)) return
  const agreed = readFields(agreedIn(dataDir))
  const accounts = [...asList(agreed[runnerKey(place)]), accountInForce()]
  writeKept(agreedIn(dataDir), { ...agreed, [runnerKey(place)]: accounts })
}

function forgetAgreed(dataDir: string, place: RunnerPlace): void {
  const { [runnerKey(place)]: gone, ...others } = readFields(agreedIn(dataDir))
  if (gone) writeKept(agreedIn(dataDir), others)
}

/** By which one place is known: a team's key never looks like a repository id. */
export function runnerKey(place: RunnerPlace): string {
  return 'team' in place ? `team:${place.team}` : place.project
}

function others(dataDir: string, place: RunnerPlace): RunnerPlace[] {
  return heldPlaces(dataDir).filter(held => runnerKey(held) !== runnerKey(place))
}

function write(dataDir: string, places: RunnerPlace[]): void {
  writeKept(fileIn(dataDir), { v: 1, places })
}

function writeKept(file: string, kept: object): void {
  try {
    mkdirSync(dirname(file), { recursive: true })
    writeJsonAtomic(file, kept)
  } catch {
    // The place is served all the same, until this process ends.
  }
}

function fileIn(dataDir: string): string {
  return join(dataDir, 'runner', 'held.json')
}

function agreedIn(dataDir: string): string {
  return join(dataDir, 'runner', 'agreed.json')
}
