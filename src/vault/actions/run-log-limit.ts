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
