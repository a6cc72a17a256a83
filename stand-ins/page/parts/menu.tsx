import type { ComponentChildren } from 'preact'
import { useEffect, useRef, useState } from 'preact/hooks'

/** Something to do, with the key that does the same everywhere; a rule stands between groups. */
type Item = { label: string; act(): void; chosen?: boolean; keys?: string | undefined } | 'rule' | undefined | false

type Given = { label: string; title?: string; children: ComponentChildren; items(): Item[]; class?: string }

/** A button that opens a short list of things to do. */
export function Menu({ label, title, children, items, class: name = '' }: Given) {
  const [isOpen, open] = useState(false)
  const box = useRef<HTMLDivElement>(null)
  const button = useRef<HTMLButtonElement>(null)

  useEffect(() => {
    if (!isOpen) return
    box.current?.querySelector<HTMLElement>('[role=menuitem]')?.focus()
    const outside = (event: Event) => {
      if (!box.current?.contains(event.target as Node)) open(false)
    }
    addEventListener('pointerdown', outside)
    return () => removeEventListener('pointerdown', outside)
  }, [isOpen])

  const close = () => {
    open(false)
    button.current?.focus()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (!isOpen) return
    event.stopPropagation()
    if (event.key === 'Escape' || event.key === 'Tab') return close()
    const by = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!by) return
    event.preventDefault()
    const all = [...box.current!.querySelectorAll<HTMLElement>('[role=menuitem]')]
    const here = all.indexOf(document.activeElement as HTMLElement)
    all[(here + by + all.length) % all.length]?.focus()
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons are what people use; it only hears their keys
    <div class={`menu ${name}`} ref={box} onKeyDown={onKeyDown}>
      <button
        type="button"
        class="bare"
        ref={button}
        aria-label={label}
        title={title ?? label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => open(!isOpen)}
      >
        {children}
      </button>
      {isOpen && (
        <div role="menu" aria-label={label}>
          {items().map((item, at) =>
            item === 'rule' ? (
              <hr key={at} />
            ) : (
              item && (
                <button
                  type="button"
                  key={item.label}
                  role="menuitem"
                  tabIndex={-1}
                  aria-current={item.chosen || undefined}
                  onClick={() => {
                    close()
                    item.act()
                  }}
                >
                  <span class="cut grow">{item.label}</span>
                  {item.keys && <kbd>{item.keys}</kbd>}
                </button>
              )
            ),
          )}
        </div>
      )}
    </div>
  )
}
