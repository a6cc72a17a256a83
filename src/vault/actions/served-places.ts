import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readFields, writeJsonAtomic } from '../../base/json-file.ts'
import { asFields, asList } from '../../base/json-of.ts'
import type { RunnerPlace } from './runner-place.ts'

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
}

/** By which one place is known: a team's key never looks like a repository id. */
export function runnerKey(place: RunnerPlace): string {
  return 'team' in place ? `team:${place.team}` : place.project
}

function others(dataDir: string, place: RunnerPlace): RunnerPlace[] {
  return heldPlaces(dataDir).filter(held => runnerKey(held) !== runnerKey(place))
}

function write(dataDir: string, places: RunnerPlace[]): void {
  const file = fileIn(dataDir)
  try {
    mkdirSync(dirname(file), { recursive: true })
    writeJsonAtomic(file, { v: 1, places })
  } catch {
    // The place is served all the same, until this process ends.
  }
}

function fileIn(dataDir: string): string {
  return join(dataDir, 'runner', 'held.json')
}
