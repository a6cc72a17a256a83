/*
 * Shows the dialog that names a new line while isTrying is set, and hands the trimmed name to
 * tryApart. That action also supplies the refusal and the busy state shown in the form.
 */
import { LONGEST_IN_WINDOW } from '../../../src/vault/rules/branch-name.ts'
import { isTrying, tryApart } from '../state/apart.ts'
import { changed } from '../state/changes.ts'
import { Dialog } from './dialog.tsx'
import { Refusal } from './refusal.tsx'

/** Asks how the new line is called. */
export function TryApart() {
  // Nothing is mounted in between, so the field starts empty each time the dialog opens.
  if (!isTrying.value) return null
  // Shared by the dialog and the Cancel button, so that both also make tryApart forget.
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
          // Without this the browser would send the form itself and load the page anew.
          event.preventDefault()
          // Read by the input's name attribute: were only one of the two renamed, get would give
          // null and the line would be called "null".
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
