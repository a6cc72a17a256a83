import { fetchFromCloud } from './fetch-from-cloud.ts'

/** No list of the cloud comes near this; an answer without an end would fill the memory. */
const MOST_BYTES = 256 * 1024 * 1024
const A_PAGE = 'a web page came in place of its answer'

/** `fetch` for the cloud's addresses: a failure says in plain words that nobody answered there. */
export async function askCloud(address: string, request?: RequestInit): Promise<Response> {
  try {
    return await fetchFromCloud(address, request)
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
  if (!answer.ok) return wholeText(answer).catch(() => '')
  const text = await wholeText(answer).catch(error => {
    throw outOfReach(error as Error, 'its answer was cut off')
  })
  if (isWebPage(answer)) throw outOfReach(new Error(A_PAGE), A_PAGE)
  return text
}

export async function wholeText({ body }: Response, most = MOST_BYTES): Promise<string> {
  const pieces: Uint8Array[] = []
  let bytes = 0
  for await (const piece of body ?? []) {
    bytes += piece.length
    if (bytes > most) throw new Error('the answer is too long')
    pieces.push(piece)
  }
  return new TextDecoder().decode(Buffer.concat(pieces))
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
  const { name, cause } = error as Error & { cause?: { code?: string; message?: string } }
  const why = name === 'TimeoutError' ? 'no answer in time' : (cause?.code ?? cause?.message ?? otherwise)
  const said = new Error(`the cloud cannot be reached right now (${why})`, { cause: error })
  said.name = name
  return said
}
