/*
 * Puts one command per event into the hooks.json of Cursor's configuration folder, takes it out
 * again and tells whether it is there. Install and remove share the `lists` rules, so an entry
 * that install wrote is known later by the mark inside its command.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { holdsMark } from '../claude-settings.ts'
import { lineFor } from '../command-line.ts'
import { addToEventLists, type EventLists, takeFromEventLists } from '../event-lists.ts'
import { type Harness, timeoutFor } from '../harness.ts'
import { type HarnessContext, homeOr } from '../harness-context.ts'
import { traitsOf } from '../harness-traits.ts'
import { isObj } from '../json-file.ts'
import { holds, markOf } from '../marks.ts'

const traits = traitsOf('cursor')
const dir = (context: HarnessContext) => homeOr(context, 'CURSOR_CONFIG_DIR', '.cursor')
const file = (context: HarnessContext) => join(dir(context), 'hooks.json')

const lists: EventLists = {
  key: 'hooks',
  top: { version: 1 },
  keepsPlace: false,
  // Undefined drops the entry. That happens only to an object whose command is text with the mark
  // in it; whatever else stands in the list comes back unchanged.
  without: (entry, { mark }) =>
    isObj(entry) && typeof entry.command === 'string' && holds(entry.command, mark) ? undefined : entry,
}

export const cursor: Harness = {
  ...traits,
  file,
  present: context => existsSync(dir(context)),
  install: (context, target) =>
    addToEventLists(file(context), traits, lists, { mark: markOf(target) }, event => {
      // The line is made anew for each event, as it names the event in Cursor's own words.
      const command = lineFor(target, traits.id, event.theirs, context, traits.windowsShell)
      return { entry: { command, timeout: timeoutFor(target, event) } }
    }),
  remove: (context, marks) => takeFromEventLists(file(context), traits, lists, marks),
  installed: (context, { mark }) => holdsMark(file(context), { mark }),
}
