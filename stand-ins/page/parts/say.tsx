import { useState } from 'preact/hooks'
import { keyName } from '../keys.ts'
import { nameOf } from '../paths.ts'
import { say } from '../state/talk.ts'
import { Refusal } from './note.tsx'

export function Say({ path }: { path: string | undefined }) {
  const [text, setText] = useState('')
  const label = `Say something about ${path === undefined ? 'the project' : nameOf(path)}`
  const post = async () => {
    if (text.trim() === '' || say.busy.value) return
    await say(path, text)
    // What was written meanwhile is the next one.
    if (!say.refused.value) setText(now => (now === text ? '' : now))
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
        onInput={event => setText(event.currentTarget.value)}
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
