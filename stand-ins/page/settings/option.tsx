import type { ComponentChildren } from 'preact'

/** One setting: what it is, a word about it, and the way to change it. */
export function Option({
  title,
  about,
  children,
}: {
  title: string
  about?: ComponentChildren
  children?: ComponentChildren
}) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would not lie in a row
    <div class="opt" role="group" aria-label={title}>
      <span>
        {title}
        {about && <small>{about}</small>}
      </span>
      {children}
    </div>
  )
}

type Given = { title: string; about?: string; on: boolean; busy?: boolean; turn(on: boolean): void }

export function Switch({ title, about, on, busy, turn }: Given) {
  return (
    <label class="opt">
      <span>
        {title}
        {about && <small>{about}</small>}
      </span>
      <input type="checkbox" checked={on} disabled={busy} onChange={event => turn(event.currentTarget.checked)} />
    </label>
  )
}
