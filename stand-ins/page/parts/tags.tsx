import { effect, signal } from '@preact/signals'
import { useRef, useState } from 'preact/hooks'
import { tagList } from '../../../src/vault/rules/tag-word.ts'
import { velloran } from '../bridge.ts'
import { until } from '../dates.ts'
import { focusSoon } from '../focus.ts'
import { Icon } from '../icons/icon.tsx'
import { nameOf } from '../paths.ts'
import { listed } from '../people-names.ts'
import { action } from '../state/button-action.ts'
import { onlyReads } from '../state/get-and-send.ts'
import { oneByOne } from '../state/in-turn.ts'
import { project } from '../state/place.ts'
import { counts, NO_TAGS, refreshTalk, tags, tagsOn } from '../state/talk.ts'
import { Refusal } from './notes.tsx'

/** The words on a file. */
export function Tags({ path }: { path: string }) {
  const [isAdding, add] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  return (
    <section>
      <div class="tags">
        {tagsOn(path).map(({ word, under = [], ends }) => (
          <span class="tag" key={`${under} ${word} ${ends}`}>
            {word}
            {under.length > 0 && <small>{under.join(', ')}</small>}
            {ends !== undefined && <small>until {until(ends)}</small>}
            {!onlyReads.value && (
              <button type="button" aria-label={`Take ${word} off`} onClick={() => tag(path, [], [word])}>
                <Icon name="close" />
              </button>
            )}
          </span>
        ))}
        {isAdding ? (
          <form
            class="tag"
            onSubmit={event => {
              event.preventDefault()
              const words = tagList(new FormData(event.currentTarget).get('tag'))
              add(false)
              // Another one may follow.
              focusSoon(() => button.current)
              // One that has an end keeps it, until somebody takes it off.
              const isThere = (word: string) => tagsOn(path).some(one => one.word === word)
              const added = words.filter(word => !isThere(word))
              if (added.length > 0) tag(path, added, [])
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
          !onlyReads.value && (
            <button type="button" class="tag bare" ref={button} onClick={() => add(true)}>
              <Icon name="add" />
              Add a tag
            </button>
          )
        )}
      </div>
      <Waiting path={path} />
      <Refusal of={tagged} />
    </section>
  )
}

type Change = { at: string; path: string; add: string[]; remove: string[] }

/** What was changed while the cloud did not answer: Velloran sends it by itself, some time after that is back. */
const late = signal<Change[]>([])

effect(() => {
  const words = tags.value
  if (words === NO_TAGS) return
  const has = (path: string) => (word: string) => words.get(path)?.some(one => one.word === word) ?? false
  const isSo = ({ path, add, remove }: Change) => add.every(has(path)) && !remove.some(has(path))
  late.value = late.peek().filter(change => change.at !== project.peek() || !isSo(change))
})

function Waiting({ path }: { path: string }) {
  const here = late.value.filter(change => change.at === project.value && change.path === path)
  const told = here.flatMap(({ add, remove }) => [...add, ...remove.map(word => `${word} taken off`)])
  return told.length > 0 ? <p class="soft">Not sent yet: {listed(told)}.</p> : null
}

const inOrder = oneByOne()

function tag(path: string, add: string[], remove: string[]): void {
  const at = project.peek()!
  inOrder(() => tagged(at, path, add, remove))
}

/** How the last one went. */
const tagged = action(async (at: string, path: string, add: string[], remove: string[]) => {
  const answer = await velloran.vaultTagSet(at, [path], add, remove, { anyParent: remove.length > 0 })
  if (answer.ok && answer.missing.length > 0) {
    return {
      ok: false,
      error: `Tags are kept in the cloud, and ${nameOf(path)} is not there yet: save and send it first.`,
    }
  }
  if (answer.ok && answer.queued) late.value = [...late.peek(), { at, path, add, remove }]
  else if (answer.ok && at === project.peek()) {
    const left = (tags.peek().get(path) ?? []).filter(({ word }) => !remove.includes(word))
    tags.value = new Map(tags.peek()).set(path, [...left, ...add.map(word => ({ word }))])
  }
  // The next one is not to wait for the board.
  void refreshTalk()
  return answer
})
