import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { statAt } from '../../src/base/files-and-folders.ts'
import { addFromLink } from '../../src/vault/publishing/add-from-link.ts'
import { member, type TestCloud } from './cloud.ts'
import { writeAt } from './folder-with.ts'
import { type HostedProject, hostedProject } from './hosted-project.ts'
import { become, type Person } from './person.ts'
import { tempFolder } from './temp-folder.ts'

/** One person's copy of a shared project. */
export type SharedCopy = Person & {
  root: string
  /** Does something as this person; the test's process is theirs until somebody else does something. */
  does<Answer>(work: (root: string) => Answer): Answer
  write(path: string, text: string): void
  read(path: string): string | null
}

type CopyOfEach<People extends string[]> = { [Index in keyof People]: SharedCopy }

/** A project in the cloud with a copy for each of these people; all of them may write to it. */
export async function sharedProject<People extends string[]>(
  cloud: TestCloud,
  name: string,
  files: Record<string, string>,
  ...people: People
): Promise<CopyOfEach<People>> {
  const members = people.map(person => member(cloud, person))
  return copiesFor(
    members,
    await hostedProject(cloud, members[0]!, name, files, { publicLink: true }),
    ({ id }, email) => cloud.share(id, email, 'write'),
  )
}

/** The same in a team of theirs, whose board all of them read. */
export async function teamProject<People extends string[]>(
  cloud: TestCloud,
  name: string,
  files: Record<string, string>,
  ...people: People
): Promise<CopyOfEach<People>> {
  const members = people.map(person => member(cloud, person))
  const team = cloud.team(
    name,
    ...people.map((person, index) => `${emailOf(person)}:${index === 0 ? 'admin' : 'editor'}`),
  )
  return copiesFor(members, await hostedProject(cloud, members[0]!, name, files, { team, publicLink: true }))
}

async function copiesFor<People extends string[]>(
  [owner, ...others]: Person[],
  project: HostedProject,
  share?: (project: HostedProject, email: string) => void,
): Promise<CopyOfEach<People>> {
  const { folder: root, url } = project
  const copies = [sharedCopy(owner!, root)]
  for (const person of others) {
    share?.(project, emailOf(person.name))
    become(person)
    const clone = await addFromLink(url, tempFolder(`copy-${person.name}`), { take: 'all' })
    expect(clone, JSON.stringify(clone)).toMatchObject({ ok: true })
    copies.push(sharedCopy(person, clone.ok ? clone.path : ''))
  }
  return copies as CopyOfEach<People>
}

function emailOf(person: string): string {
  return `${person.toLowerCase()}@example.com`
}

function sharedCopy(person: Person, root: string): SharedCopy {
  return {
    ...person,
    root,
    does(work) {
      become(person)
      return work(root)
    },
    write: (path, text) => writeAt(join(root, path), text),
    read: path => (statAt(join(root, path))?.isFile() ? readFileSync(join(root, path), 'utf8') : null),
  }
}
