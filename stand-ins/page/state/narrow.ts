import { signal } from '@preact/signals'

const query = matchMedia('(max-width: 620px)')

/** Whether list and stage are two steps, as there is no room for both. */
export const isNarrow = signal(query.matches)
query.addEventListener('change', () => (isNarrow.value = query.matches))
