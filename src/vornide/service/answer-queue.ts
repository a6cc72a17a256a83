/** Takes the answer, or nothing when the line that stood in its place was no JSON. */
type TakeAnswer = (answer: Answer | undefined) => void
export type Answer = Record<string, unknown>

/** A request's place; whoever gives up on the request keeps it, for its answer still comes. */
type Place = { take: TakeAnswer; limitMs: number }

/** The requests of one connection. The service answers in their order, so the place alone tells whose an answer is. */
type AnswerQueue = {
  readonly size: number
  /** When the queue last became filled. */
  readonly waitingSince: number
  /** How long the oldest request may take. */
  readonly limitMs: number
  add(take: TakeAnswer, limitMs: number): Place
  /** Hands an answer to the oldest request; false when nobody waits. */
  answer(answer: Answer | undefined): boolean
  /** Gives all that wait the same answer, the oldest first. */
  answerAll(answer: Answer): void
}

export function answerQueue(): AnswerQueue {
  let places: Place[] = []
  let waitingSince = 0
  return {
    get size() {
      return places.length
    },
    get waitingSince() {
      return waitingSince
    },
    get limitMs() {
      return places[0]?.limitMs ?? 0
    },
    add(take, limitMs) {
      if (places.length === 0) waitingSince = Date.now()
      const place = { take, limitMs }
      places.push(place)
      return place
    },
    answer(answer) {
      const place = places.shift()
      place?.take(answer)
      return place !== undefined
    },
    answerAll(answer) {
      const waiting = places
      places = []
      for (const place of waiting) place.take(answer)
    },
  }
}

/** Whether a connection on which requests wait has been silent for too long. */
export function pipeLooksDead(
  now: number,
  lastReceived: number,
  waitingSince: number,
  pending: number,
  limitMs: number,
): boolean {
  return pending > 0 && now - Math.max(lastReceived, waitingSince) > limitMs
}
