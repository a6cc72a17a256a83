/*
 * Tells whether somebody is busy with a file and lets one take it or give it up. The claims and
 * agents lists are searched by path, and a claim goes before a working agent. The button goes away
 * while the claim belongs to somebody else.
 */
import type { Claim } from '../../bridge.ts'
import { clock } from '../../dates.ts'
import { agentOf, capital } from '../../people-names.ts'
import { agents, claim, claims } from '../../state/talk.ts'
import { Refusal } from '../refusal.tsx'

/** Who works on a file now. */
export function Claims({ path }: { path: string }) {
  const held = claims.value.find(({ ticket }) => ticket === path)
  const working = agents.value.find(({ on }) => on === path)
  return (
    <section>
      <div class="row">
        <span class="grow">
          {held
            ? `${nameOfClaim(held)} ${held.mine ? 'are' : 'is'} on it until ${clock(held.lapses)}.`
            : working
              ? `${capital(agentOf(working.name, working.whose))} works on it.`
              : 'Nobody works on it.'}
        </span>
        {(!held || held.mine) && (
          <button type="button" disabled={claim.busy.value} onClick={() => claim(path, held !== undefined)}>
            {held ? 'Done with it' : "I'm on it"}
          </button>
        )}
      </div>
      <Refusal of={claim} />
    </section>
  )
}

export const nameOfClaim = ({ kind, name, mine, of }: Claim): string => {
  // One's own claim is settled first, whatever its kind, so that the name agrees with the "are"
  // that Claims picks by the same flag.
  if (mine) return 'You'
  return kind === 'agent' ? capital(agentOf(name, of)) : (name ?? 'Somebody')
}
