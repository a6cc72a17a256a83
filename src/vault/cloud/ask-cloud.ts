/** `fetch` for the cloud's addresses: a failure says in plain words that nobody answered there. */
export async function askCloud(address: string, request?: RequestInit): Promise<Response> {
  try {
    return await fetch(address, request)
  } catch (error) {
    const { name, cause } = error as Error & { cause?: { code?: string } }
    const why = name === 'TimeoutError' ? 'no answer in time' : (cause?.code ?? 'no connection')
    const said = new Error(`the cloud cannot be reached right now (${why})`, { cause: error })
    said.name = name
    throw said
  }
}
