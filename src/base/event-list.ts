/** Listeners of one event. Each is called in the order it joined, and one that fails stops neither the others nor the teller. */
type EventList<Args extends unknown[]> = {
  /** Answers the operation that takes the listener off again. */
  on(listener: (...args: Args) => void): () => void
  tell(...args: Args): void
  readonly size: number
  clear(): void
}

export function eventList<Args extends unknown[]>(): EventList<Args> {
  const listeners = new Set<{ listener: (...args: Args) => void }>()
  return {
    on(listener) {
      const entry = { listener }
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
    tell(...args) {
      for (const { listener } of [...listeners]) {
        try {
          listener(...args)
        } catch {}
      }
    },
    get size() {
      return listeners.size
    },
    clear: () => listeners.clear(),
  }
}
