import { eventList } from '../base/event-list.ts'
import type { Change } from '../desktop/desktop.ts'

/** A window was moved to another size or state; told with its page's number. */
export const windowChanged = eventList<[page: number, what: Change]>()
