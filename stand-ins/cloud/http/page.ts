import type { Answer } from './answer.ts'

/** A page of the cloud's own. `body` is markup: whatever comes from people goes through `escaped`. */
export function page(status: number, title: string, body: string): Answer {
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': "default-src 'none'; img-src 'self'; style-src 'unsafe-inline'; frame-ancestors 'none'",
    'x-content-type-options': 'nosniff',
    // What its forms send tells then whose page it was.
    'referrer-policy': 'same-origin',
  }
  const bytes = `<!doctype html><html lang="en"><meta charset="utf-8">
<meta name="viewport" content="width=device-width"><title>${escaped(title)}</title>
<style>
:root { color-scheme: light dark }
body { font: 16px/1.5 system-ui; max-width: 45em; margin: 3em auto; padding: 0 1em }
label, input { display: block; font: inherit; width: 100%; max-width: 22em; box-sizing: border-box }
input { padding: .4em; margin-bottom: 1em }
pre { overflow: auto }
button { font: inherit; padding: .4em 1em; margin: 0 .5em 1em 0 }
</style>
<h1>${escaped(title)}</h1>
${body}</html>
`
  return { status, headers, bytes }
}

/** Names of projects, files and people are other people's text. */
export function escaped(text: string): string {
  const marks: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
  return text.replace(/[&<>"']/g, mark => marks[mark]!)
}
