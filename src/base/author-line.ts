/** The host under which account ids form author addresses. It receives no mail. */
export const AUTHOR_DOMAIN = 'people.velloran.example'

const ADDRESS = new RegExp(`<([A-Za-z0-9_-]{1,128})@${AUTHOR_DOMAIN.replaceAll('.', '\\.')}>`, 'i')

/** The account id in a text's author address, or null. */
export function authorAccountId(text: unknown): string | null {
  return ADDRESS.exec(String(text ?? ''))?.[1] ?? null
}

/** The name in an author line, which goes on with an address. */
export function nameOfAuthor(author = ''): string {
  return author.split('<', 1)[0]!.trim()
}

/** A short word for an author line, safe in a file name; it may come out empty. */
export function makerWord(author: string): string {
  const account = authorAccountId(author)
  if (account) {
    const name = wordOf(firstWord(author)) || 'someone'
    return `${name}-${wordOf(account).slice(0, 4)}`.slice(0, 32)
  }
  const local = /<([^<>@]*)@[^<>]*>/.exec(author)?.[1]
  const word = local ?? (author.includes('<') ? firstWord(author) : author.split('@', 1)[0]!)
  return wordOf(word).slice(0, 32)
}

function firstWord(author: string): string {
  return nameOfAuthor(author).split(/\s+/, 1)[0]!
}

function wordOf(text: string): string {
  return text.toLowerCase().replace(/[^a-z0-9-]/g, '')
}
