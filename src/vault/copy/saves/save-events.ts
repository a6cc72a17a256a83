import { eventList } from '../../../base/event-list.ts'

/** A save was made by itself or asked for. It has no number when the engine did not tell it. */
export const saved = eventList<[root: string, number: number | undefined]>()

/** An automatic push did not go through: whoever follows the project tries again. */
export const pushOwed = eventList<[root: string]>()
