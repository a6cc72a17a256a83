import { writeSync } from 'node:fs'

/** Where one run says what it has to say. */
export type Output = {
  json: boolean
  /** A JSON record; in plain output nothing. */
  record(tagName: string, data: Record<string, unknown>): void
  /** JSON records written out already, each with the end of its line. */
  records(lines: string): void
  /** A line of plain output; in JSON a `log` record. */
  line(text: string): void
  /** Text that ends its own lines. */
  text(text: string): void
  /** A progress line, seen at once by runs that asked for it. */
  progress(text: string): void
  /** The lines that a failure is about, then the failure itself. */
  error(text: string, lines?: string[]): void
  flush(): void
}

export type OutputKind = {
  /** The run is followed line by line. */
  debug?: boolean
  /** Begins every record of a side job. */
  job?: number | undefined
  /** The lines go between a resident's own marks, so that none may look like one. */
  isResident?: boolean | undefined
}

/** Output to this process's own streams. */
export function openOutput(json: boolean, { debug = false, job, isResident }: OutputKind = {}): Output {
  let waiting = ''
  const open = job === undefined ? '{' : `{"job":${job},`
  const flush = () => {
    if (waiting !== '') writeWhole(1, waiting)
    waiting = ''
  }
  const put = (text: string) => {
    waiting += `${text}\n`
    if (debug || waiting.length > 60_000) flush()
  }
  const record = (tagName: string, data: Record<string, unknown>) => {
    if (json) put(`${open}"tagName":"${tagName}","data":${JSON.stringify(data)}}`)
  }
  return {
    json,
    record,
    records: lines => {
      waiting += job === undefined ? lines : lines.replaceAll(/^\{/gm, open)
      if (waiting.length > 60_000) flush()
    },
    line: text => (json ? record('log', { level: 'info', message: text }) : put(oneLine(text))),
    text: text => {
      waiting += isResident ? text.replaceAll('"tagName":"kelmStdio', '"tagName": "kelmStdio') : text
    },
    progress: text => {
      if (!json && debug) put(`[Debug] ${text}`)
    },
    error: (text, lines = []) => {
      flush()
      if (job === undefined) writeWhole(2, [...lines.map(oneLine), `[Error] ${oneLine(text)}`, ''].join('\n'))
      else
        for (const message of [...lines, text])
          put(`${open}"tagName":"log","data":${JSON.stringify({ level: 'error', message })}}`)
      flush()
    },
    flush,
  }
}

/** The name of a file can hold line ends, and what follows them would be read as another line. */
function oneLine(text: string): string {
  return /[\r\n]/.test(text) ? text.replaceAll(/[\r\n]+/g, ' ') : text
}

/** Writes all of it, also into a pipe whose reader is slow. */
export function writeWhole(stream: 1 | 2, text: string): void {
  const bytes = Buffer.from(text)
  for (let at = 0; at < bytes.length; ) {
    try {
      at += writeSync(stream, bytes, at)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (code === 'EPIPE') return
      if (code !== 'EAGAIN') throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 5)
    }
  }
}
