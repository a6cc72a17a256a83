import { expect, test } from 'vitest'
import { safeSegment } from './safe-segment.ts'

test.each([
  [' Holiday: "2024"? ', 'Holiday- -2024-'],
  ['../../plans', '..-..-plans'],
  ['..', 'Project'],
  ['plans\nrm -rf', 'plans-rm -rf'],
  ['in\u202evoice', 'in-voice'],
  ['Con', 'Project Con'],
  ['aux.old', 'Project aux.old'],
  ['Console', 'Console'],
  // Others name the projects that they share: git would run what such a folder brings.
  ['.Git', 'Project .Git'],
  ['.gitea', '.gitea'],
])('a project named %j gets the folder "%s"', (name, folder) => expect(safeSegment(name)).toBe(folder))
