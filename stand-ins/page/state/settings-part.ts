import { signal } from '@preact/signals'

/** The part of the settings that is open. */
export const settingsPart = signal<string | undefined>()
/** Where a project's actions are. */
export const RUNS = 'What runs by itself'
export const UPDATES = 'Updates'
