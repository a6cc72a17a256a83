/*
 * Tells who is on a file and lets one take it or be done with it. The button is missing while
 * somebody else holds the file.
 */
import type { Claim } from '../bridge.ts'
import { claim, claims } from '../state/talk.ts'
import { clock } from '../words.ts'
import { Refusal } from './note.tsx'

/** Who works on a file now. */
export function Claims({ path }: { path: string }) {
  // A claim's ticket is compared with the path itself. Whether one was found is also the second
  // argument to claim, which tells being done from taking it.
  const held = claims.value.find(({ ticket }) => ticket === path)
  return (
    <section>
      <div class="row">
        <span class="grow">
          {held
            ? `${nameOfClaim(held)} ${held.mine ? 'are' : 'is'} on it until ${clock(held.lapses)}.`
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
  if (mine) return 'You'
  // An agent named Helper that works for Ann gives "Helper, Ann's", and one without a name or
  // owner "An AI agent".
  return kind === 'agent' ? `${name ?? 'An AI agent'}${of ? `, ${of}'s` : ''}` : (name ?? 'Somebody')
}
