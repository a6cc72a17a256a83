import { eventList } from '../../base/event-list.ts'

/** Automatic saves were switched on or off for a project, with its quiet time when it has one of its own. */
export const autoVersionSet = eventList<[path: string, on: boolean, idleMs: number | undefined]>()

/** A project's quiet time was changed. */
export const quietTimeSet = eventList<[path: string, idleMs: number]>()

/** A project left its folder or this list: whatever a process remembers of it is to be dropped. */
export const projectForgotten = eventList<[path: string]>()
