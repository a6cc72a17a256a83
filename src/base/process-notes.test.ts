/*
 * Renames a folder that stands for a drive, so that a note is ended or left while its file is out
 * of reach.
 */
import { mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { noteInHand, notesIn } from './process-notes.ts'

test.each(['end', 'leave'] as const)(
  'what a process had in hand on a drive that was taken out is taken up once that is back: %s',
  how => {
    const [drive, away] = ['drive', 'away'].map(name => join(tempFolder(), name)) as [string, string]
    mkdirSync(drive)
    const note = noteInHand(drive, 'notes', 'rules', ['private/'])
    expect(notesIn(drive, 'notes')).toMatchObject([{ isLeft: false }])
    renameSync(drive, away)
    note[how]()
    renameSync(away, drive)
    // The file still names this living process, so only the name remembered in `outOfReach` makes
    // it left.
    expect(notesIn(drive, 'notes')).toMatchObject([{ what: ['private/'], isLeft: true }])
  },
)
