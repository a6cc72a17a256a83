import type { ComponentChildren } from 'preact'
import { useEffect, useRef } from 'preact/hooks'
import { asked } from '../state/question.ts'

export function Question() {
  const { value } = asked
  if (!value) return null
  const end = (yes: boolean) => {
    asked.value = undefined
    value.answered(yes)
  }
  return (
    <Over label={value.title} closed={() => end(false)}>
      <h2>{value.title}</h2>
      <p>{value.text}</p>
      <div class="row end">
        <button type="button" onClick={() => end(false)}>
          Cancel
        </button>
        <button type="button" class="main" onClick={() => end(true)}>
          {value.verb}
        </button>
      </div>
    </Over>
  )
}

/** A box over the page, which waits meanwhile. */
export function Over({ label, closed, children }: { label: string; closed(): void; children: ComponentChildren }) {
  const box = useRef<HTMLDialogElement>(null)
  useEffect(() => box.current?.showModal(), [])
  return (
    <dialog
      ref={box}
      aria-label={label}
      onCancel={event => {
        event.preventDefault()
        closed()
      }}
    >
      {children}
    </dialog>
  )
}
