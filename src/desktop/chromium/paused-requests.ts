// Requests that the browser holds back until we have decided on them, or answered them ourselves.
import type { Protocol } from 'devtools-protocol'
import { appOrigin } from './addresses.ts'
import type { Session } from './protocol.ts'

type Paused = Protocol.Fetch.RequestPausedEvent
type Decisions = {
  /** Whether a frame may go to an address, or on to the one that it is sent to from there. */
  mayGo(event: Paused): boolean
  /** What the browser gets without asking anybody else. */
  answer(event: Paused): Response | Promise<Response> | undefined
  failed(url: string, error: unknown): void
}

/** The address to which a page sends what it waits for. */
export const ASK = '/desktop:ask'

const HELD = [
  { urlPattern: '*', resourceType: 'Document' as const },
  { urlPattern: `*${ASK}` },
  { urlPattern: `${appOrigin}/*` },
]

export async function holdRequests(session: Session, decisions: Decisions): Promise<void> {
  session.on('Fetch.requestPaused', event => {
    decide(session, event, decisions).catch(error => {
      decisions.failed(event.request.url, error)
      session.tell('Fetch.failRequest', { requestId: event.requestId, errorReason: 'Failed' })
    })
  })
  await session.send('Fetch.enable', { patterns: HELD })
}

async function decide(session: Session, event: Paused, { mayGo, answer }: Decisions): Promise<void> {
  const { requestId, resourceType } = event
  if (resourceType === 'Document' && !mayGo(event)) {
    await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    return
  }
  const response = await answer(event)
  if (!response) {
    await session.send('Fetch.continueRequest', { requestId })
    return
  }
  await session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: response.status,
    responseHeaders: [...response.headers].map(([name, value]) => ({ name, value })),
    body: Buffer.from(await response.arrayBuffer()).toString('base64'),
  })
}
