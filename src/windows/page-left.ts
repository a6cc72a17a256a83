import { eventList } from '../base/event-list.ts'

/** A window's page is gone or makes way for another document; told with the page's number. */
export const pageLeft = eventList<[page: number]>()
