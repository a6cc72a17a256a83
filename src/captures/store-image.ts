import { eventList } from '../base/event-list.ts'
import { putBlob } from './blob-files.ts'
import { keepCaps } from './remove-old-captures.ts'
import { type CapReading, type CaptureCaps, capReading, capRefusal, capWords } from './size-limit.ts'

/** The library is larger than the person wanted, who decides what goes. */
export const overCap = eventList<[reading: CapReading & { words: string }]>()

/** Stores a capture's image within the limits. Throws when it has no place. */
export async function storeImage(uuid: string, image: Uint8Array, caps: CaptureCaps): Promise<void> {
  const refusal = await capRefusal(caps, image.length)
  if (refusal) throw new Error(refusal)
  putBlob(uuid, image)
  try {
    const reading = await capReading(caps)
    if (!reading.over) return
    if (caps.policy === 'warn') overCap.tell({ ...reading, words: capWords(reading) })
    else await keepCaps(caps)
  } catch (error) {
    console.error('[vault.eviction] write-time pass failed:', error)
  }
}
