import { useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'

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
