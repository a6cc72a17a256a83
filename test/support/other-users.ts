import { spawnSync } from 'node:child_process'
import { HOUSE } from './person.ts'

const LOOK = ['-e', 'fs.readdirSync(process.argv[1])', HOUSE]

/** Whether programs of this folder can be started as other users: it takes root, and a folder that is open to them. */
export const canBeOthers = process.getuid?.() === 0 && spawnSync(process.execPath, LOOK, { uid: 4001 }).status === 0
