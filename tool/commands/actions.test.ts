import { expect, test } from 'vitest'
import { startCloud } from '../../test/support/cloud.ts'
import { cloudClient, DONE, type Json } from '../../test/support/cloud-client.ts'
import { atTerminal } from '../../test/support/quarn.ts'

const cloud = await startCloud()
const { ask, token, publish, cloned } = cloudClient(cloud)

test('the run that was shown is approved and no other, also on a branch called "default"', async () => {
  const [ann, ben] = [cloud.account('Ann'), cloud.account('Ben')]
  const team = cloud.team('Builders', `${ann.email}:owner`, `${ben.email}:editor`)
  // A terminal would take what stands between these codes for a title, and show nothing of it.
  const build = 'on: { manual: { inputs: { what: {} } } }\nruns-on: team\nsteps: [{ run: "make \\e]0;all\\a" }]\n'
  const { id } = await publish(ann, { '.velloran/actions/build.yml': build }, { team })
  const his = await token(ben, { repository: id })
  const copy = await cloned(his, id)
  await copy.run('branch', 'create', 'default')
  await copy.run('branch', 'switch', 'default')
  expect(await copy.online(his, 'push')).toMatchObject(DONE)
  const { branches } = (await ask(his, 'GET', `/v1/repositories/${id}/branches`)).json as { branches: Json[] }
  for (const { id: branch, name } of branches) {
    const inputs = { what: `for ${name}` }
    await ask(his, 'POST', `/v1/repositories/${id}/runs/build/${branch}/start`, { inputs })
  }

  const anns = atTerminal('Ann', ann.env)
  const shown = await anns.refused(`actions ${id} approve build --branch default`)
  expect(shown).toContain('  $ make \\u001b]0;all\\u0007\nwith the inputs:\n  what=for default\n')

  // Meanwhile the run got other inputs.
  const list = `/v1/repositories/${id}/runs`
  const changed = JSON.stringify((await ask(his, 'GET', list)).json).replace('for default', 'for ben')
  await cloud.rule({ path: list, times: 1 })
  await cloud.rule({ path: list, times: 1, status: 200, json: JSON.parse(changed) })
  const refused = await anns.refused(`actions ${id} approve build --branch default --yes`)
  expect(refused).toContain('another run of build waits by now: look at that one first')

  await anns.quarn(`actions ${id} approve build --branch default --yes`)
  const approvals = (await cloud.requests()).filter(({ path }) => path.endsWith('/approve'))
  expect(approvals).toMatchObject([{ body: { save: expect.stringMatching(/^\w{64}$/) } }])
  const { runs } = (await ask(his, 'GET', list)).json as { runs: Json[] }
  const needed = runs.map(({ branch_name, current }) => [branch_name, ((current as Json).approval as Json).needed])
  expect(Object.fromEntries(needed)).toEqual({ default: false, main: true })
})

test('a machine that was only entered carries out the one run that somebody names', async () => {
  const eve = cloud.account('Eve')
  const echo = 'on: { manual: {} }\nruns-on: team\nsteps: [{ run: "echo done" }]\n'
  const { id } = await publish(eve, { '.velloran/actions/build.yml': echo, '.velloran/actions/other.yml': echo })
  const eves = atTerminal('Eve', eve.env)
  for (const name of ['build', 'other']) await eves.quarn(`actions ${id} run ${name}`)
  expect(await eves.refused(`runner run ${id} build`)).toContain("needs the person's yes")
  await eves.quarn(`runner start ${id} --no-listen --enroll ${cloud.enroll(eve.email)}`)
  await eves.quarn(`runner run ${id} build`)
  expect(await eves.refused(`runner run ${id} build`)).toContain('no run of build waits')
  expect(await eves.quarn(`runs ${id}`)).toMatch(/offered +other.*\n.* ok +build/)
})
