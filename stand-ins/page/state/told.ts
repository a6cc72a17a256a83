import { signal } from '@preact/signals'

/** What was just done, where the lists do not show it by themselves. It goes when the person does something else. */
export const told = signal<string | undefined>()

export function tell(text: string): void {
  told.value = text
}
