import type { ComponentChildren } from 'preact'
import { useEffect, useRef } from 'preact/hooks'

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
