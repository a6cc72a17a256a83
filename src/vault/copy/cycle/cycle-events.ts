import { eventList } from '../../../base/event-list.ts'

/** A save was made by itself or asked for; `saves` of them when it was made in parts. */
export const saved = eventList<[root: string, saves: number]>()

/** An automatic push did not go through: whoever follows the project tries again. */
export const pushOwed = eventList<[root: string]>()
