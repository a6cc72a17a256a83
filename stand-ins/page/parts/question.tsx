import type { ComponentChildren } from 'preact'
import { useEffect, useRef } from 'preact/hooks'
import { answer, asked } from '../state/question.ts'

type Given = {
  label: string
  /** The id of what is read out with it. */
  about?: string
  closed(): void
  children: ComponentChildren
}

/** A box over the page, which waits meanwhile. */
export function Dialog({ label, about, closed, children }: Given) {
  const box = useRef<HTMLDialogElement>(null)
  useEffect(() => {
    const opener = document.activeElement as HTMLElement | null
    box.current?.showModal()
    return () => opener?.focus()
  }, [])
  return (
    <dialog
      ref={box}
      aria-label={label}
      aria-describedby={about}
      onCancel={event => {
        event.preventDefault()
        closed()
      }}
    >
      {children}
    </dialog>
  )
}

/** What is asked before something that is hard to undo. */
export function Question() {
  const { value } = asked
  if (!value) return null
  return (
    <Dialog label={value.title} about="asked" closed={() => answer(false)}>
      <h2>{value.title}</h2>
      <p id="asked">{value.text}</p>
      <div class="row end">
        <button type="button" onClick={() => answer(false)}>
          Cancel
        </button>
        <button type="button" class="main" onClick={() => answer(true)}>
          {value.verb}
        </button>
      </div>
    </Dialog>
  )
}
