/*
 * Checks that switching projects answers a pending question with no and clears it.
 */
import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

test('a question about one project is not answered for another that opens meanwhile', async () => {
  pretendBrowser()
  const [{ asked, sure }, { place }] = await Promise.all([import('./question.ts'), import('./place.ts')])
  place.value = { screen: 'settings', project: '/marsh' }
  const answer = sure('Remove Marsh from this computer?', '', 'Remove it here')
  // The effect on project runs within this assignment and calls answer(false), so the await below
  // has its answer already.
  place.value = { screen: 'changes', project: '/dunes' }
  expect([await answer, asked.value]).toEqual([false, undefined])
})
