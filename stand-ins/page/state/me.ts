import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'

/** The name in the person's saves. */
const me = signal('')

export async function refreshMe(): Promise<void> {
  const line = await velloran.vaultWhoAmI()
  me.value = line.split('<', 1)[0]!.trim().toLowerCase()
}

export const isMe = (name: string): boolean => me.value !== '' && name.trim().toLowerCase() === me.value

/** Whether a word in a clash is the person's: it may have their first name alone, or more after it. */
export function isMyWord(label: string): boolean {
  const [first = ''] = me.value.split(' ')
  return first !== '' && label.toLowerCase().startsWith(first)
}
