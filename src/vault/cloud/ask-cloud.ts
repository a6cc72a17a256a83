/** `fetch` for the cloud's addresses: a failure says in plain words that nobody answered there. */
export async function askCloud(address: string, request?: RequestInit): Promise<Response> {
  try {
    return await fetch(address, request)
  } catch (error) {
    throw outOfReach(error as Error, 'no connection')
  }
}

/**
 * The text of an answer. One that was cut off tells nothing of what was asked for, as if there were none, and neither
 * does a web page.
 */
export async function textOfAnswer(answer: Response): Promise<string> {
  // Its status has refused already.
  if (!answer.ok) return answer.text().catch(() => '')
  const text = await answer.text().catch(error => {
    throw outOfReach(error as Error, 'its answer was cut off')
  })
  if (isWebPage(answer)) throw outOfReach(new Error('a web page'), 'a web page came in place of its answer')
  return text
}

/** Whether a status says only that the cloud cannot answer now, being out of order or asked too much: later it may. */
export function isBusyStatus(status: number): boolean {
  return status === 429 || status >= 500
}

/** Whether an answer comes from somebody in between, such as a guest network or a filter: the cloud's are no web pages. */
export function isWebPage({ headers }: Response): boolean {
  return (headers.get('content-type') ?? '').startsWith('text/html')
}

function outOfReach(error: Error, otherwise: string): Error {
  const { name, cause } = error as Error & { cause?: { code?: string } }
  const why = name === 'TimeoutError' ? 'no answer in time' : (cause?.code ?? otherwise)
  const said = new Error(`the cloud cannot be reached right now (${why})`, { cause: error })
  said.name = name
  return said
}
