/*
 * Shows the rules for what no save takes as text to edit, one to a line, and below it the files on
 * the list that saves still have. The text is a draft until it is kept; `setRules` then merges it
 * with the list as it stands at that moment. Once a new list is accepted, the rules are read
 * again.
 */
import { useEffect, useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { useAnswer } from '../parts/loading.tsx'
import { Refusal, Unread } from '../parts/notes.tsx'
import { action } from '../state/button-action.ts'
import { project } from '../state/place.ts'
import { current } from '../state/projects.ts'
import { Option } from './option.tsx'

/** Files that no save takes. */
export function NeverSaved() {
  const root = project.value!
  const { answer, failed, again } = useAnswer(() => velloran.vaultIgnoreRules(root), [root])
  // Undefined means that there is no draft, and the field shows the rules as read. An emptied
  // field is an empty string instead, so it stays empty.
  const [text, setText] = useState<string | undefined>()
  const kept = answer?.rules.join('\n') ?? ''
  // The joined text is compared, not the array: a draft outlasts a new reading that brings the
  // same rules, and gives way to one that brings others.
  useEffect(() => setText(undefined), [kept])
  const others = current.value?.vaultAt ? ', and goes from the others’ folders with what they get next' : ''
  const taken = `Taken out, it stays here${others}.`
  const isNew = text !== undefined && text !== kept
  const keep = async () => {
    await setRules((text ?? '').split('\n'), new Set(answer?.rules))
    // After a refusal nothing is read again, and the draft stays in the field.
    if (!setRules.refused.value) again()
  }
  return (
    <>
      <section>
        <h2>Never saved</h2>
        <p class="soft">
          One name or pattern a line: <b>*.tmp</b> for all files that end so, <b>renders/</b> for a folder. They stay on
          this computer, and nobody gets them.
        </p>
        {failed && <Unread why={failed} again={again} />}
        <textarea
          class="tall"
          aria-label="Never saved"
          spellcheck={false}
          value={text ?? kept}
          onInput={event => setText(event.currentTarget.value)}
        />
        <Refusal of={setRules} />
        <div class="row end">
          <button type="button" class={isNew ? 'main' : ''} disabled={!isNew || setRules.busy.value} onClick={keep}>
            {setRules.busy.value ? 'Keeping the list' : 'Keep this list'}
          </button>
        </div>
      </section>
      {answer && answer.stillSaved.length > 0 && (
        <section>
          <h2>Still saved</h2>
          {answer.stillSaved.map(path => (
            <Option
              key={path}
              title={path}
              about={`Saves had it before it came on the list, and go on having it. ${taken}`}
            >
              <button type="button" disabled={takeOut.busy.value} onClick={() => takeOut(path).then(again)}>
                Take it out
              </button>
            </Option>
          ))}
          <Refusal of={takeOut} />
        </section>
      )}
    </>
  )
}

/** What a terminal or somebody else has put on the list since it was read here stays on it: that would be shared. */
const setRules = action(async (lines: string[], read: Set<string>) => {
  const root = project.peek()!
  const { rules } = await velloran.vaultIgnoreRules(root)
  // Say *.tmp was read, the draft holds renders/, and the list now has *.tmp and logs/. Then
  // renders/ and logs/ are written: the user took *.tmp out, while logs/ came on the list in
  // between.
  return velloran.vaultSetIgnoreRules(root, [...lines, ...rules.filter(rule => !read.has(rule))])
})

const takeOut = action((path: string) => velloran.vaultIgnorePath(project.peek()!, path))
