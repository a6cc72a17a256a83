/** What the feed of a hosted project's news tells of its saves and clashes. */
export type SinceNews =
  | { ok: false }
  | {
      ok: true
      since?: { revision?: string }
      now?: { revision?: string }
      saves?: { signature: string }[]
      superpositions?: { opened?: string[] }
    }

type SinceFeed = (root: string) => Promise<SinceNews>

let feed: SinceFeed | undefined

/** The feed is read by a part above transfers; without one there is no news. */
export function joinSinceFeed(read: SinceFeed): void {
  feed = read
}

export async function readSince(root: string): Promise<SinceNews> {
  try {
    return (await feed?.(root)) ?? { ok: false }
  } catch {
    return { ok: false }
  }
}

export function resetForTests(): void {
  feed = undefined
}
