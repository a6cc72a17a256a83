import { LONGEST_IN_WINDOW } from '../../../src/vault/rules/branch-name.ts'
import { count } from '../counts-and-sizes.ts'
import { apart, bringIn, deleteLine, goTo, isTrying, MAIN, tryApart, wentTo } from '../state/apart.ts'
import { changed, clashes } from '../state/changes.ts'
import { Dialog } from './dialog.tsx'
import { Refusal } from './notes.tsx'

/** Asks how the new line is called. */
export function TryApart() {
  if (!isTrying.value) return null
  const close = () => {
    isTrying.value = false
    tryApart.forget()
  }
  return (
    <Dialog label="Try something apart" closed={close}>
      <h2>Try something apart</h2>
      <p>
        Save as you like: for the others the project stays as it is, until you bring your changes into its main line.
        {!!changed.value?.length && ' What is not saved yet comes along.'}
      </p>
      <form
        onSubmit={event => {
          event.preventDefault()
          void tryApart(String(new FormData(event.currentTarget).get('name')).trim())
        }}
      >
        <input
          type="text"
          name="name"
          required
          title=""
          maxLength={LONGEST_IN_WINDOW}
          placeholder="What do you want to try?"
          aria-label="Name of the line"
        />
        <Refusal of={tryApart} />
        <div class="row end">
          <button type="button" onClick={close}>
            Cancel
          </button>
          <button type="submit" class="main" disabled={tryApart.busy.value}>
            Try it apart
          </button>
        </div>
      </form>
    </Dialog>
  )
}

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
