/** Maps a list with at most `most` steps under way at once; the answers keep the list's order. */
export async function fewAtATime<Item, Answer>(
  items: readonly Item[],
  most: number,
  step: (item: Item) => Promise<Answer>,
): Promise<Answer[]> {
  const answers = new Array<Answer>(items.length)
  let next = 0
  const work = async () => {
    while (next < items.length) {
      const at = next++
      answers[at] = await step(items[at]!)
    }
  }
  await Promise.all(Array.from({ length: Math.min(most, items.length) }, work))
  return answers
}
