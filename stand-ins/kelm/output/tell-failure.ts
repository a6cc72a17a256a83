import { asFailure } from './failure.ts'
import type { Output } from './output.ts'

/** Some callers read why a run failed from a `complete` record. */
export async function tellFailure(out: Output, work: () => Promise<void>): Promise<void> {
  try {
    await work()
  } catch (error) {
    const { message, status } = asFailure(error)
    out.record('complete', { status, error: { message } })
    throw error
  }
}
