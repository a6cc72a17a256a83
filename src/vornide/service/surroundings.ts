import { type RunCommand, runHidden } from '../../base/run-program.ts'
import { identity } from '../../install/install-identity.ts'

/** What the client of the search service stands on. Tests put a socket and a pretended Windows here. */
type Surroundings = { platform: NodeJS.Platform; pipe: string; run: RunCommand }

let others: Partial<Surroundings> = {}

export function surroundings(): Surroundings {
  return { platform: process.platform, pipe: identity().pipe, run: runHidden, ...others }
}

export function setSurroundings(given: Partial<Surroundings>): void {
  others = given
}
