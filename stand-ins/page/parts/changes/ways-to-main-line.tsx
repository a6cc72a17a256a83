import { count } from '../../counts-and-sizes.ts'
import { apart, bringIn, deleteLine, goTo, MAIN, wentTo } from '../../state/apart.ts'
import { changed, clashes } from '../../state/changes.ts'
import { Refusal } from '../refusal.tsx'

/** What is to tell of the project's lines above the list of changes. */
export function Lines() {
  const isWaiting = changed.value?.length !== 0 || clashes.value.length > 0
  return (
    <>
      {!isWaiting && !!apart.value?.files.length && (
        <p class="soft under">These differ from the main line. Others get them once you bring them in.</p>
      )}
      <Refusal of={wentTo}>
        {wentTo.refused.value?.code === 'over_limit' && (
          <button type="button" onClick={() => wentTo.again((root, name) => [root, name, true])}>
            Get it all the same
          </button>
        )}
      </Refusal>
      <Refusal of={bringIn} />
      <Refusal of={deleteLine} />
      {wentTo.busy.value && <progress aria-label="Getting the files of that line" />}
    </>
  )
}

/** From a line of its own back to the main one, with what was made there or without it. */
export function WaysToMain() {
  const many = apart.value?.files.length ?? 0
  const isBusy = wentTo.busy.value || bringIn.busy.value
  return (
    <div class="save">
      {many > 0 && changed.value?.length === 0 && (
        <button type="button" class="main" disabled={isBusy} aria-busy={isBusy} onClick={() => bringIn()}>
          {bringIn.busy.value ? 'Bringing them in' : `Bring ${count(many, 'file')} into the main line`}
        </button>
      )}
      <button type="button" disabled={isBusy} onClick={() => goTo(MAIN)}>
        Go to the main line
      </button>
    </div>
  )
}
