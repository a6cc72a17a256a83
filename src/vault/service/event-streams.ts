import type { ServerResponse } from 'node:http'
import type { ServiceEvent } from './running-service.ts'

/** A reader that stands still for longer than this much news is let go; it calls again. */
const UNREAD_MOST = 8 * 1024 * 1024

/** The linked processes, each of which reads every event as a line. */
export type EventStreams = {
  readonly count: number
  open(stream: ServerResponse, first: ServiceEvent): void
  tell(event: ServiceEvent): void
  end(): void
}

export function eventStreams(): EventStreams {
  const streams = new Set<ServerResponse>()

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
    open(stream, first) {
      stream.writeHead(200, {
        'content-type': 'application/x-ndjson',
        'cache-control': 'no-store',
        connection: 'keep-alive',
      })
      streams.add(stream)
      stream.on('close', () => streams.delete(stream))
      stream.on('error', () => streams.delete(stream))
      write(stream, lineOf(first))
    },
    tell(event) {
      if (streams.size === 0) return
      const line = lineOf(event)
      for (const stream of [...streams]) write(stream, line)
    },
    end() {
      for (const stream of streams) stream.end()
      streams.clear()
    },
  }
}

function lineOf(event: ServiceEvent): string {
  return `${JSON.stringify(event)}\n`
}
