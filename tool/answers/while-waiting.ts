import { advise } from './answer.ts'

/** A refusal comes sooner, mostly. */
const REFUSED_MS = 1000

/** Tells a person what a command waits for, once it does: it may be silent for long. */
export async function whileWaiting<T>(words: string, work: Promise<T>): Promise<T> {
  const note = setTimeout(() => advise(`${words}; Ctrl+C ends it`), REFUSED_MS)
  try {
    return await work
  } finally {
    clearTimeout(note)
  }
}
