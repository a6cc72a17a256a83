import type { RunOutcome } from './run-claim.ts'

/** How a run ended. */
export type RunEnd = { outcome: RunOutcome; why?: string; exit?: number; made?: string }

/** The log of one run, in which its secrets never stand. */
export type RunLogBook = ReturnType<typeof runLogBook>

export function runLogBook(secrets: Iterable<unknown>) {
  const log = boundedLog()
  const redact = (text: string) => redactLog(text, secrets)
  return {
    redact,
    /** One line of the runner's own; a text that begins with a line end leaves an empty line before it. */
    note(line: string): void {
      log.add(redact(`${line}\n`))
    },
    /** Takes a step's output as it comes. Each of the two streams may hold one half of a secret while the other writes. */
    stepOutput() {
      const streams = { out: redactorOf(secrets), err: redactorOf(secrets) }
      return {
        piece: (stream: 'out' | 'err', text: string) => log.add(streams[stream].push(text)),
        end: () => log.add(streams.out.end() + streams.err.end()),
      }
    },
    text: () => redact(log.text()),
  }
}

/** The longest log of a run that is kept, in characters. */
const LOG_MAX = 3_500_000

const NOT_KEPT = '... (the middle of this log was not kept) ...'

/** A text that grows without end and keeps its beginning and its end. */
type BoundedLog = { add(text: string): void; text(): string }

export function boundedLog(): BoundedLog {
  const half = LOG_MAX / 2
  let head = ''
  let tail = ''
  let isCut = false
  return {
    add(text) {
      const room = half - head.length
      head += text.slice(0, room)
      tail += text.slice(room)
      // Cut only now and then: each cut copies what it keeps.
      if (tail.length <= 2 * half) return
      tail = tail.slice(-half)
      isCut = true
    },
    text() {
      return isCut || tail.length > half ? `${head}\n${NOT_KEPT}\n${tail.slice(-half)}` : head + tail
    },
  }
}

const BLANK = '***'
/** Shorter values would blank out half of every log. */
const SHORTEST = 4
const SHORTEST_LINE = 8

/** Blanks secrets out of a text that comes in pieces, also where one is split between two. */
type Redactor = {
  /** The text that can be kept by now. What could be the beginning of a secret waits for the next piece. */
  push(piece: string): string
  /** What still waited. */
  end(): string
}

export function redactLog(text: string, secrets: Iterable<unknown>): string {
  const redactor = redactorOf(secrets)
  return redactor.push(text) + redactor.end()
}

export function redactorOf(secrets: Iterable<unknown>): Redactor {
  const forms = formsOf(secrets)
  const longest = Math.max(0, ...forms.map(form => form.length))
  // A key of many lines has hundreds of forms, and each piece of a log is searched for the beginning of one.
  const byLetter = new Map<string, string[]>()
  for (const form of forms) byLetter.set(form[0]!, [...(byLetter.get(form[0]!) ?? []), form])
  let waiting = ''
  /** How much of what waits belongs to a secret that is blanked out already. */
  let blanked = 0

  function settle(to: number): string {
    let kept = ''
    let at = 0
    for (const [from, end] of placesOf(forms, waiting)) {
      if (from >= to) break
      if (from >= blanked) {
        kept += waiting.slice(Math.max(at, blanked), from) + BLANK
        at = from
      }
      blanked = Math.max(blanked, end)
    }
    kept += waiting.slice(Math.max(at, blanked), Math.max(to, blanked))
    waiting = waiting.slice(to)
    blanked = Math.max(0, blanked - to)
    return kept
  }

  return {
    push(piece) {
      if (forms.length === 0) return piece
      waiting += piece
      return settle(beginningOfForm(byLetter, waiting, longest))
    },
    end: () => settle(waiting.length),
  }
}

/** A secret as it may show in a log: as it is, line by line, quoted and encoded. */
function formsOf(secrets: Iterable<unknown>): string[] {
  const forms = new Set<string>()
  const texts = [...secrets].filter(secret => typeof secret === 'string')
  // Shells leave out the blanks and line ends around a value; unquoted, those within it become one blank each.
  for (const secret of new Set(texts.flatMap(text => [text, text.trim(), text.trim().replace(/\s+/g, ' ')]))) {
    if (secret.length < SHORTEST) continue
    const lines = secret.split(/\r?\n|\r/).filter(line => line.length >= SHORTEST_LINE)
    const all = [secret, ...lines].flatMap(quotedFormsOf)
    for (const form of [...all, ...base64FormsOf(Buffer.from(secret)), ...addressFormsOf(secret)]) forms.add(form)
  }
  return [...forms]
}

/** A text inside the quotes that programs print it in, as shells do of each command after `set -x`. */
function quotedFormsOf(text: string): string[] {
  return [
    text,
    JSON.stringify(text).slice(1, -1),
    text.replaceAll("'", `'\\''`),
    text.replaceAll("'", `'"'"'`),
    text.replace(/[\\']/g, '\\$&'),
  ]
}

/** Programs differ in which signs they encode. */
function addressFormsOf(text: string): string[] {
  // Half a character has no encoding; the way through bytes makes it a whole one.
  const encoded = encodeURIComponent(Buffer.from(text).toString())
  const strictly = encoded.replace(/[!'()*]/g, sign => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)
  const inForm = String(new URLSearchParams([['', text]])).slice(1)
  return [encoded, strictly, inForm].flatMap(form => [form, form.replaceAll('%2F', '/')])
}

/**
 * Base64 of a secret alone, and what stays of it where other text was encoded with it: a name before it, as in a login,
 * or the line end that `echo` adds. Programs print it in lines.
 */
function base64FormsOf(bytes: Buffer): string[] {
  const within = [0, 1, 2].map(before => {
    const encoded = Buffer.concat([Buffer.alloc(before), bytes]).toString('base64')
    // A character stands for six bits; those at the ends also hold bits of the text around.
    return encoded.slice(Math.ceil((before * 8) / 6), Math.floor(((before + bytes.length) * 8) / 6))
  })
  const lines = [...(within[0]!.match(/.{1,76}/g) ?? []), ...(within[0]!.match(/.{1,64}/g) ?? [])]
  const all = [bytes.toString('base64'), ...within, ...lines.filter(line => line.length >= SHORTEST_LINE)]
  // In addresses and tokens two of its signs are others.
  return [bytes.toString('base64url'), ...all.flatMap(form => [form, form.replaceAll('+', '-').replaceAll('/', '_')])]
}

/** Where any of the forms stands, by its beginning; the longer one first where two begin together. */
function placesOf(forms: readonly string[], text: string): [from: number, end: number][] {
  const places: [number, number][] = []
  for (const form of forms) {
    for (let at = text.indexOf(form); at >= 0; at = text.indexOf(form, at + 1)) places.push([at, at + form.length])
  }
  return places.sort(([a, endA], [b, endB]) => a - b || endB - endA)
}

/** The first place near the end from which the text could go on to be one of the forms. */
function beginningOfForm(byLetter: ReadonlyMap<string, string[]>, text: string, longest: number): number {
  for (let at = Math.max(0, text.length - longest + 1); at < text.length; at++) {
    const rest = text.slice(at)
    if (byLetter.get(rest[0]!)?.some(form => form.length > rest.length && form.startsWith(rest))) return at
  }
  return text.length
}
