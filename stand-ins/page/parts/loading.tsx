import type { ComponentType } from 'preact'
import { useEffect, useRef, useState } from 'preact/hooks'
import { messageOf } from '../state/button-action.ts'
import { Unread } from './notes.tsx'

type Answered<T> = {
  /** The last one, which stays while another is on its way. */
  answer?: T
  failed?: string
  /** It takes so long that something should show it. */
  slow?: boolean
}

const SLOW_MS = 200

/** Asks when a part of the page appears, and again whenever one of `needs` changes. */
export function useAnswer<T>(ask: () => Promise<T>, needs: unknown[]): Answered<T> & { again(): void } {
  const [state, setState] = useState<Answered<T>>({})
  const [round, setRound] = useState(0)
  const latest = useRef(ask)
  latest.current = ask
  useEffect(() => {
    let isWanted = true
    const late = setTimeout(() => setState(({ answer }) => ({ ...(answer && { answer }), slow: true })), SLOW_MS)
    const end = (next: Answered<T>) => {
      clearTimeout(late)
      if (isWanted) setState(next)
    }
    latest.current().then(
      answer => end({ answer }),
      error => end({ failed: messageOf(error) }),
    )
    return () => {
      isWanted = false
      clearTimeout(late)
    }
  }, [...needs, round])
  return { ...state, again: () => setRound(now => now + 1) }
}

/** Grey rows in place of what is still on its way. */
export function Ghosts() {
  return (
    <div class="scroll" aria-busy="true">
      {[60, 45, 70, 50, 65].map(wide => (
        <div class="file" key={wide}>
          <span class="thumb ghost" />
          <span class="grow">
            <i class="ghost" style={{ width: `${wide}%` }} />
            <i class="ghost" style={{ width: `${wide / 2}%` }} />
          </span>
        </div>
      ))}
    </div>
  )
}

/** A part of the page whose program is loaded when somebody first comes to it. */
export function later<Given extends object>(load: () => Promise<ComponentType<Given>>): ComponentType<Given> {
  let Loaded: ComponentType<Given> | undefined
  return function Later(given) {
    const { failed, slow } = useAnswer(async () => (Loaded ??= await load()), [])
    if (Loaded) return <Loaded {...given} />
    // After an update it has another name, which only a page that is loaded anew knows.
    if (failed) return <Unread why="This part of the window is not there." again={() => location.reload()} />
    return slow ? <Ghosts /> : null
  }
}
