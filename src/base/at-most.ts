/** Makes what runs steps with at most so many of them under way at once; the others wait their turn. */
export function atMost(most: number): <Answer>(step: () => Promise<Answer>) => Promise<Answer> {
  const waiting: (() => void)[] = []
  let running = 0
  return async step => {
    if (running < most) running++
    else await new Promise<void>(begin => waiting.push(begin))
    try {
      return await step()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else running--
    }
  }
}
