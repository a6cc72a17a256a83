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
    <button type="button" class={main && 'main'} onClick={copy}>
      {copied === text ? 'Copied' : `Copy ${what}`}
    </button>
  )
}
