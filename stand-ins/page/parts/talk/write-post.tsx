/*
 * A field for a new post, whose text lives in the drafts and not in the component, so each key
 * pressed goes through writeDraft and comes back as the value. Button and keyboard both end in
 * post, which empties the draft once say was not refused.
 */
import { keyName } from '../../key-names.ts'
import { nameOf } from '../../paths.ts'
import { draft, writeDraft } from '../../state/drafts.ts'
import { project } from '../../state/place.ts'
import { draftOn, say } from '../../state/talk.ts'
import { Refusal } from '../refusal.tsx'

export function WritePost({ path }: { path: string | undefined }) {
  const about = draftOn(path)
  const text = draft(about)
  const label = `Say something about ${path === undefined ? 'the project' : nameOf(path)}`
  const post = async () => {
    // The keyboard way does not pass the button, so its being disabled is not enough to stop an
    // empty or a second post.
    if (text.trim() === '' || say.busy.value) return
    // Another project may be chosen while say is waiting; the draft to empty is the one in this
    // project.
    const at = project.peek()
    await say(path, text)
    // What was written meanwhile is the next one.
    if (!say.refused.value && draft(about, at) === text) writeDraft(about, '', at)
  }
  return (
    <form
      class="save"
      onSubmit={event => {
        event.preventDefault()
        void post()
      }}
    >
      <Refusal of={say} />
      <textarea
        placeholder={label}
        aria-label={label}
        value={text}
        onInput={event => writeDraft(about, event.currentTarget.value)}
        onKeyDown={event => {
          if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) void post()
        }}
      />
      <button type="submit" class="main" disabled={say.busy.value || text.trim() === ''}>
        {say.busy.value ? 'Sending' : 'Send'} <kbd>{keyName('Enter')}</kbd>
      </button>
    </form>
  )
}
