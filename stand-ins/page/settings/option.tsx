import type { ComponentChildren } from 'preact'
import { useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'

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

/** What a program said, or is told. */
export const ProgramText = ({ text, label }: { text: string; label: string }) => (
  // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and the keyboard must reach it
  <article class="log" tabIndex={0} aria-label={label}>
    {text}
  </article>
)

/** `what`: "the link". */
export function CopyButton({ text, what, main }: { text: string; what: string; main?: true }) {
  const [copied, setCopied] = useState<string>()
  const copy = async () => {
    await velloran.clipboardWriteText(text)
    setCopied(text)
  }
  return (
    <button type="button" class={main ? 'main copy' : 'copy'} onClick={copy}>
      {/* It stays as wide as it is, and what stands beside it where it is. */}
      <span aria-hidden="true">Copy {what}</span>
      <span>{copied === text ? 'Copied' : `Copy ${what}`}</span>
    </button>
  )
}
