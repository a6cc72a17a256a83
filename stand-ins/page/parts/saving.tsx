import { count } from '../counts-and-sizes.ts'
import { Icon } from '../icons/icon.tsx'
import { keyName } from '../key-names.ts'
import { changed, isStaging, ticked } from '../state/changes.ts'
import { current, quietTime } from '../state/projects.ts'
import { message, save, setMessage } from '../state/saving.ts'
import { showGone } from './change-rows.tsx'
import { Refusal } from './notes.tsx'

/** Says what changed, and saves the ticked files. */
export function SaveForm() {
  const many = ticked.value.length
  const isPart = many < (changed.value?.length ?? 0)
  const refused = save.refused.value
  return (
    <form
      class="save"
      onSubmit={event => {
        event.preventDefault()
        void save()
      }}
    >
      <Refusal of={save}>
        {refused?.code === 'mass_delete' && (
          <>
            <button type="button" onClick={showGone}>
              Show them
            </button>
            <button type="button" onClick={() => save(true)}>
              Save, and delete them
            </button>
          </>
        )}
      </Refusal>
      <input
        type="text"
        placeholder="What did you change? (optional)"
        aria-label="What did you change?"
        value={message.value}
        onInput={event => setMessage(event.currentTarget.value)}
      />
      {changed.value?.length === 0 ? (
        <small role="status">Nothing is left to save. These words wait for your next save.</small>
      ) : (
        <>
          {current.value?.autoVersion && current.value.status !== 'error' && (
            <small class="row">
              <Icon name="save" />
              {isStaging.value && !save.busy.value
                ? 'Waits for you to save: files were chosen in a terminal'
                : `Saved by itself${isPart ? ', all of it,' : ''} after ${quietTime(current.value).replace(' ', ' quiet ')}`}
            </small>
          )}
          <button type="submit" class="main" disabled={many === 0 || save.busy.value} aria-busy={save.busy.value}>
            {save.busy.value ? (
              'Saving'
            ) : (
              <>
                Save {count(many, 'file')} <kbd>{keyName('S')}</kbd>
              </>
            )}
          </button>
        </>
      )}
    </form>
  )
}
