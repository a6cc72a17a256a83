import type { ComponentChildren } from 'preact'
import { useEffect, useRef } from 'preact/hooks'

/** A box over the page, which waits meanwhile. */
export function Over({ label, closed, children }: { label: string; closed(): void; children: ComponentChildren }) {
  const box = useRef<HTMLDialogElement>(null)
  useEffect(() => {
    const { current } = box
    current?.showModal()
    // Closed, it gives the focus back to the button that opened it.
    return () => current?.close()
  }, [])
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
