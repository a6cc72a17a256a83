/*
 * Checks that a service which runs and answers is still passed over when its status names another
 * account than the one signed in.
 */
import { expect, test } from 'vitest'
import { fakeService } from '../../../test/support/fake-service.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { ownService } from './own-service.ts'

test('the service of another sign-in is not ours', async () => {
  const cleo = newPerson('Cleo')
  become(cleo)
  const service = await fakeService(cleo, { '/v1/status': { account: 'somebody else' } })
  expect(await ownService()).toBeNull()
  service.end()
})
