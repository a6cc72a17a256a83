import type { ComponentChildren } from 'preact'
import { useLayoutEffect, useRef, useState } from 'preact/hooks'

/** Something to do, with the key that does the same everywhere; a rule stands between groups. */
type Item = { label: string; act(): void; chosen?: boolean; keys?: string | undefined } | 'rule' | undefined | false

type Given = { label: string; title?: string; children: ComponentChildren; items(): Item[]; class?: string }

/** A button that opens a short list of things to do. */
export function Menu({ label, title, children, items, class: name = '' }: Given) {
  // They stay as they were when it was opened: none comes under the mouse, or takes the focus away.
  const [opened, open] = useState<Item[]>()
  const button = useRef<HTMLButtonElement>(null)
  return (
    <div class={`menu ${name}`}>
      <button
        type="button"
        class="bare"
        ref={button}
        aria-label={label}
        title={title ?? label}
        aria-haspopup="menu"
        aria-expanded={opened !== undefined}
        onClick={() => open(opened ? undefined : items())}
      >
        {children}
      </button>
      {opened && <Items label={label} items={opened} opener={button.current!} close={() => open(undefined)} />}
    </div>
  )
}

type Opened = { label: string; items: Item[]; opener: HTMLElement; close(): void }

/** The list. It goes with a click beside it, and gives the focus back to what opened it. */
export function Items({ label, items, opener, close }: Opened) {
  const box = useRef<HTMLDivElement>(null)
  const all = () => [...box.current!.querySelectorAll<HTMLElement>('[role=menuitem]')]
  // Before it is seen: whoever is quick would leave the project with Escape, and not the list.
  useLayoutEffect(() => {
    all()[0]?.focus()
    const outside = ({ target }: Event) => {
      if (!box.current?.parentElement?.contains(target as Node)) close()
    }
    addEventListener('pointerdown', outside)
    return () => removeEventListener('pointerdown', outside)
  }, [])

  const leave = () => {
    close()
    opener.focus()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    if (event.key === 'Escape' || event.key === 'Tab') return leave()
    const here = all().indexOf(document.activeElement as HTMLElement)
    const next = { ArrowDown: (here + 1) % all().length, ArrowUp: here - 1, Home: 0, End: -1 }[event.key]
    if (next === undefined) return
    event.preventDefault()
    all().at(next)?.focus()
  }
  return (
    <div role="menu" aria-label={label} ref={box} onKeyDown={onKeyDown} tabIndex={-1}>
      {items.map((item, at) =>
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
                leave()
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
  )
}
