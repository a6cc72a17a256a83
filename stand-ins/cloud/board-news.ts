import type { Cloud } from './cloud-context.ts'
import type { Entry, Thread } from './state/board.ts'

/** Null takes a value off the copy that is kept of a thread. */
type MetaNews = { title?: string; hidden?: boolean; expires?: number | null }
type EntryNews = { pinned?: boolean; hidden?: true | null; expires?: number | null }

/** What a request changed on a board, gathered to be rung once it is on disk. */
export class BoardNews {
  private readonly threads = new Set<string>()
  private readonly stale = new Set<string>()
  private readonly entries: unknown[] = []
  private readonly metas: unknown[] = []
  private readonly hides: unknown[] = []

  entry({ tk, label }: Thread, entry: Entry): void {
    this.threads.add(tk)
    this.entries.push({ tk, entry, ...(label !== undefined && { ref: { label } }) })
  }

  meta(tk: string, meta: MetaNews): void {
    this.threads.add(tk)
    this.metas.push({ tk, meta })
  }

  change(tk: string, id: string, change: EntryNews): void {
    this.threads.add(tk)
    this.hides.push({ tk, id, ...change })
  }

  /** What cannot be told piece by piece is read again. */
  reread(tk: string): void {
    this.stale.add(tk)
  }

  ring(cloud: Cloud, team: string): void {
    const frame = (fields: Record<string, unknown>) => {
      cloud.bells.ringBoard(team, { v: 1, kind: 'threads', ...fields })
    }
    if (this.threads.size > 0) {
      frame({
        threads: [...this.threads],
        ...(this.entries.length > 0 && { entries: this.entries }),
        ...(this.metas.length > 0 && { meta: this.metas }),
        ...(this.hides.length > 0 && { hides: this.hides }),
      })
    }
    if (this.stale.size > 0) frame({ threads: [...this.stale] })
  }
}
