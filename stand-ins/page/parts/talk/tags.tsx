/*
 * Shows the words on one file, with a way to take them off and a button that turns into a small
 * form for a new one. Both go through tag, which takes the words to add second and those to remove
 * third. What it refuses is shown below, by way of tagged.
 */
import { useRef, useState } from 'preact/hooks'
import { focusSoon } from '../../focus.ts'
import { counts, tag, tagged, tags } from '../../state/talk.ts'
import { Icon } from '../icon.tsx'
import { Refusal } from '../refusal.tsx'

/** The words on a file. */
export function Tags({ path }: { path: string }) {
  const [isAdding, add] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  return (
    <section>
      <div class="tags">
        {tags.value.get(path)?.map(word => (
          <span class="tag" key={word}>
            {word}
            <button type="button" aria-label={`Take ${word} off`} onClick={() => tag(path, [], [word])}>
              <Icon name="close" />
            </button>
          </span>
        ))}
        {isAdding ? (
          <form
            class="tag"
            onSubmit={event => {
              event.preventDefault()
              // Spaces around the word are dropped, and where nothing is left the form closes
              // without adding anything. Leaving the field closes it too, so a word that was typed
              // but not submitted is lost.
              const word = new FormData(event.currentTarget).get('tag')?.toString().trim()
              add(false)
              // Another one may follow.
              focusSoon(() => button.current)
              if (word) tag(path, [word], [])
            }}
          >
            <input
              type="text"
              name="tag"
              list="tags"
              aria-label="New tag"
              ref={field => field?.focus()}
              onBlur={() => add(false)}
            />
            <datalist id="tags">
              {counts.value.map(word => (
                <option key={word} value={word} />
              ))}
            </datalist>
          </form>
        ) : (
          <button type="button" class="tag bare" ref={button} onClick={() => add(true)}>
            <Icon name="add" />
            Add a tag
          </button>
        )}
      </div>
      <Refusal of={tagged} />
    </section>
  )
}
