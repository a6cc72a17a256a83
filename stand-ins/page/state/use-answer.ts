import { useEffect, useRef, useState } from 'preact/hooks'
import { messageOf } from './button-action.ts'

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
  return { ...state, again: () => setRound(round + 1) }
}
