/** `fetch` for the cloud's addresses: a failure says in plain words that nobody answered there. */
export async function askCloud(address: string, request?: RequestInit): Promise<Response> {
  try {
    return await fetch(address, request)
  } catch (error) {
    throw outOfReach(error as Error, 'no connection')
  }
}

/** The text of an answer. One that was cut off tells nothing of what was asked for, as if there were none. */
export async function textOfAnswer(answer: Response): Promise<string> {
  try {
    return await answer.text()
  } catch (error) {
    // Its status has refused already.
    if (!answer.ok) return ''
    throw outOfReach(error as Error, 'its answer was cut off')
  }
}

function outOfReach(error: Error, otherwise: string): Error {
  const { name, cause } = error as Error & { cause?: { code?: string } }
  const why = name === 'TimeoutError' ? 'no answer in time' : (cause?.code ?? otherwise)
  const said = new Error(`the cloud cannot be reached right now (${why})`, { cause: error })
  said.name = name
  return said
}
