/*
 * Lets bringAllBack refuse over one open clash, then empties the clashes and expects the refusal
 * to go.
 */
import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

test('what waited for a choice is refused no more once somebody has chosen', async () => {
  pretendBrowser({}, { screen: 'changes', project: '/marsh' })
  const [{ bringAllBack }, { clashes }] = await Promise.all([import('./bring-back.ts'), import('./changes.ts')])
  clashes.value = [{ path: 'plan.txt', versions: [{}] }] as unknown as typeof clashes.value
  await bringAllBack({ signature: 'a' } as Parameters<typeof bringAllBack>[0])
  expect(bringAllBack.refused.value?.error).toContain('choose one first')
  // This turns toChoose from “false plan.txt” into “false ”, and its effect forgets the refusal at
  // once.
  clashes.value = []
  expect(bringAllBack.refused.value).toBeUndefined()
})
