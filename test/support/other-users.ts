import { spawnSync } from 'node:child_process'
import { tmpdir } from 'node:os'
import { dirname } from 'node:path'
import { HOUSE } from './person.ts'

const LOOK = 'fs.readdirSync(process.argv[1]); fs.accessSync(process.argv[2], fs.constants.X_OK)'
/** The tests' own temporary folder lies in the system's, which some make for each user alone. */
const PLACES = [HOUSE, dirname(tmpdir())]

/** Whether programs of this folder can be started as other users: it takes root, and folders that are open to them. */
export const canBeOthers =
  process.getuid?.() === 0 && spawnSync(process.execPath, ['-e', LOOK, ...PLACES], { uid: 4001 }).status === 0
