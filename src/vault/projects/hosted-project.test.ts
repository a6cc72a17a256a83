/*
 * Hosts a project as one member of a test cloud, then asks for its team as another member.
 */
import { expect, test } from 'vitest'
import { member, startCloud } from '../../../test/support/cloud.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { become } from '../../../test/support/person.ts'
import { projectTeamOf, teamUnknown } from './hosted-project.ts'

test('somebody who is not on a project hears so, and not that they may be offline', async () => {
  const cloud = await startCloud()
  const { id } = await hostedProject(cloud, member(cloud, 'Ann'), 'Bakery', { a: '1' })
  become(member(cloud, 'Bob'))
  expect(await projectTeamOf(id)).toBeNull()
  // `teamUnknown` sends no request: it goes by the refusal known once `projectTeamOf` has tried.
  expect(teamUnknown(id)).toMatchObject({ error: 'no such project, or you are not on it' })
})
