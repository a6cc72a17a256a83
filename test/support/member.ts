import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { TestCloud } from './cloud.ts'
import { newPerson, type Person } from './person.ts'
import { RESIDENT_ENGINE } from './real-copy.ts'
import { tempFolder } from './temp-folder.ts'

/** A person with an account of this cloud; `become` lets the test's own process be theirs. */
export function member(cloud: TestCloud, name: string): Person {
  const person = newPerson(name)
  return { ...person, env: { ...person.env, ...cloud.account(name).env, ...RESIDENT_ENGINE } }
}

/** A folder of this name that holds these files. */
export function folderWith(name: string, files: Record<string, string>): string {
  const folder = join(tempFolder('work'), name)
  for (const [path, text] of Object.entries(files)) writeAt(join(folder, path), text)
  return folder
}

export function writeAt(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
}
