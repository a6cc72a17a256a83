import type { TestCloud } from './cloud.ts'
import { newPerson, type Person } from './person.ts'
import { RESIDENT_ENGINE } from './real-copy.ts'

/** A person with an account of this cloud; `become` lets the test's own process be theirs. */
export function member(cloud: TestCloud, name: string): Person {
  const person = newPerson(name)
  return { ...person, env: { ...person.env, ...cloud.account(name).env, ...RESIDENT_ENGINE } }
}
