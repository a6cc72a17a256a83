import type { ServerResponse } from 'node:http'
import type { ServiceEvent } from './service-host.ts'

/** A reader that stands still for longer than this much news is let go; it calls again. */
const UNREAD_MOST = 8 * 1024 * 1024

/** The linked processes, each of which reads every event as a line. */
export type EventStreams = {
  readonly count: number
  /** Whether one of them may show the person a question. */
  readonly shows: boolean
  open(stream: ServerResponse, first: ServiceEvent, shows: boolean): void
  tell(event: ServiceEvent): void
  end(): void
}

export function eventStreams(): EventStreams {
  const streams = new Map<ServerResponse, { shows: boolean }>()

  function drop(stream: ServerResponse): void {
    streams.delete(stream)
    stream.destroy()
  }

  function write(stream: ServerResponse, line: string): void {
    try {
      stream.write(line)
      if (stream.writableLength > UNREAD_MOST) drop(stream)
    } catch {
      drop(stream)
    }
  }

  return {
    get count() {
      return streams.size
    },
    get shows() {
      return [...streams.values()].some(({ shows }) => shows)
    },
    open(stream, first, shows) {
      stream.writeHead(200, {
        'content-type': 'application/x-ndjson',
        'cache-control': 'no-store',
        connection: 'keep-alive',
      })
      streams.set(stream, { shows })
      stream.on('close', () => streams.delete(stream))
      stream.on('error', () => streams.delete(stream))
      write(stream, lineOf(first))
    },
    tell(event) {
      if (streams.size === 0) return
      const line = lineOf(event)
      for (const stream of [...streams.keys()]) write(stream, line)
    },
    end() {
      for (const stream of streams.keys()) stream.end()
      streams.clear()
    },
  }
}

function lineOf(event: ServiceEvent): string {
  return `${JSON.stringify(event)}\n`
}
