import { eventList } from '../base/event-list.ts'
import type { Change } from '../desktop/desktop.ts'

/** A window's page is gone or makes way for another document; told with the page's number. */
export const pageLeft = eventList<[page: number]>()

/** A window was moved to another size or state; told with its page's number. */
export const windowChanged = eventList<[page: number, what: Change]>()
