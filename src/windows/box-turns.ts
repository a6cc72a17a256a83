const last = new Map<number | string, Promise<unknown>>()

/** Shows a box once the one before it was answered, or whoever asks again and again could cover the screen with them. */
export function boxInTurn<Answer>(asker: number | string, show: () => Promise<Answer>): Promise<Answer> {
  const answered = (last.get(asker) ?? Promise.resolve()).then(show)
  last.set(
    asker,
    answered.catch(() => {}),
  )
  return answered
}
