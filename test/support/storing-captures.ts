// A program that stores and removes captures until it is killed. It says what it is about to do and when that is done, and
// begins by comparing the library with what those before it said: `storing-captures FOLDER SAID`.
import { createHash } from 'node:crypto'
import { readFileSync, writeSync } from 'node:fs'
import { getBlob, putBlob } from '../../src/captures/blob-files.ts'
import { bulkDeleteCaptures, getCaptureByUuid, insertCapture, updateCapture } from '../../src/captures/captures.ts'
import { openVault, setVaultDirForTests } from '../../src/captures/database.ts'
import { holdKey } from '../../src/captures/library-key.ts'

const [, , folder, said] = process.argv as [string, string, string, string]
console.log = () => {}
setVaultDirForTests(folder)
holdKey(Buffer.alloc(32, 1))
openVault()

/** What each capture was last said to be; nothing for one that a kill left in between. */
const labels = new Map<string, string | undefined>()
for (const line of readFileSync(said, 'utf8').split('\n').filter(Boolean)) {
  const [word, uuid, label] = line.split(' ') as [string, string, string]
  labels.set(uuid, word === 'done' ? label : undefined)
}
for (const [uuid, label] of labels) {
  const capture = getCaptureByUuid(uuid)
  const found = capture ? String(capture.label) : 'gone'
  if (label !== undefined && found !== label) fail(`${uuid} was said to be ${label}, and is ${found}`)
  if (capture && !getBlob(uuid)?.equals(imageOf(uuid))) fail(`the image of ${uuid} is damaged`)
}
writeSync(1, 'whole\n')

const there = [...labels.keys()].filter(uuid => getCaptureByUuid(uuid))
for (let n = labels.size; ; n++) {
  const uuid = `capture-${n}`
  step(uuid, 'new', () => {
    putBlob(uuid, imageOf(uuid))
    insertCapture(uuid, { type: 'snap', label: 'new', blobPath: 'there', thumbnail: imageOf(uuid).subarray(0, 4000) })
  })
  there.push(uuid)
  const other = there[Math.floor(Math.random() * there.length)]!
  if (n % 3 === 0) step(other, `changed-${n}`, () => updateCapture(other, { label: `changed-${n}` }))
  if (n % 3 === 1) {
    step(other, 'gone', () => bulkDeleteCaptures([other]))
    there.splice(there.indexOf(other), 1)
  }
}

function step(uuid: string, label: string, act: () => void): void {
  writeSync(1, `begun ${uuid} ${label}\n`)
  act()
  writeSync(1, `done ${uuid} ${label}\n`)
}

function imageOf(uuid: string): Buffer {
  const hash = createHash('sha256').update(uuid).digest()
  return Buffer.alloc(hash.readUInt32LE() % 150_000, hash)
}

function fail(why: string): never {
  writeSync(2, `${why}\n`)
  process.exit(1)
}
