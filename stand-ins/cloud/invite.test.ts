/*
 * Tries an invitation from the printed lines to the rights behind them, and back again. The tests
 * put accounts and projects straight into the state of an opened cloud, then run bin/cloud as a
 * child process on the same data folder, so both sides work on one database. The key is read out
 * of the printed text, as an invited person would read it, and is then used over HTTP or looked up
 * in the state. The last test needs no cloud and checks only the wording.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openCloud } from '../../test/support/open-cloud.ts'
import { HOUSE } from '../../test/support/person.ts'
import { accountByEmail, makeAccount } from './accounts.ts'
import { newId } from './cloud-state.ts'
import { invitation, invite, takeLinesBack } from './invite.ts'
import { insertProject, projectAt } from './projects.ts'
import { accountOfCredential } from './sign-in.ts'
import { membersOf } from './teams.ts'

test('whoever is invited has a key, the address of the cloud, and a right to the project', async () => {
  const { data, state } = await openCloud()
  const account = makeAccount(state, 'Ann', 'ann@example.com')
  const project = { id: newId(), address: 'plans-000000000001', displayName: 'Plans', region: 'weur' }
  insertProject(state, { ...project, owner: account.id, team: account.ownTeam, publicLink: false })

  const words = ['invite', 'plans', 'ben@example.com', '--name', 'Ben', '--team', '--data', data]
  const said = execFileSync(process.execPath, [join(HOUSE, 'bin/cloud'), ...words], { encoding: 'utf8' })
  // Another Ben has another one.
  const ben = accountByEmail(state, 'ben@example.com')!
  // The folder's name is made from the account's name and the first six characters of its id, so
  // the account has to be read after the command has made it.
  expect(said).toContain(`export HOME=~/velloran-ben-${ben.id.slice(0, 6)}\n`)
  const [, port, key] = /nobody else:\s+(\d+)-(\w+)/.exec(said)!
  const ask = async (route: string) => {
    const answer = await fetch(`http://127.0.0.1:${port}${route}`, { headers: { authorization: `Bearer ${key}` } })
    return answer.json()
  }
  // The capital letter matters: without a name, invite would call the account ben, after the part
  // before the @.
  expect(await ask('/api/auth/get-session')).toMatchObject({ user: { name: 'Ben' } })
  expect(await ask(`/api/vault/role?repository=${project.id}`)).toMatchObject({ role: 'write' })
  const { teams } = (await ask('/api/teams')) as { teams: { id: string }[] }
  expect(teams.map(({ id }) => id)).toContain(account.ownTeam)
})

test('lines that are taken back open nothing more, and whoever was on the team before them stays', async () => {
  const { data, state } = await openCloud()
  const ann = makeAccount(state, 'Ann', 'ann@example.com')
  const plans = { id: newId(), address: 'plans-000000000002', displayName: 'Plans', region: 'weur' }
  insertProject(state, { ...plans, owner: ann.id, team: ann.ownTeam, publicLink: false })
  const project = projectAt(state, plans.address)!
  const lines = (email: string) => invite(state, project, email, { may: 'write', team: true })
  const members = () => membersOf(state, ann.ownTeam).map(({ email }) => email)
  const takeBack = (email: string, said: string) => {
    takeLinesBack(state, ann.ownTeam, email, said)
    // No account for the key means that it signs nobody in any more. The m flag lets $ match at
    // the end of the key's line, in the middle of the text.
    return accountOfCredential(state, /\d+-(\w+)$/m.exec(said)![1]!)
  }

  // For her own second computer.
  expect(takeBack('ann@example.com', lines('ann@example.com'))).toBeUndefined()
  // The order counts. The first call puts Ben on the team and labels its key as the one that came
  // with the place; the second finds him there already. So taking back the second leaves him on
  // the team, and taking back the first lets him out.
  const [first, second] = [lines('ben@example.com'), lines('ben@example.com')]
  expect(takeBack('ben@example.com', second)).toBeUndefined()
  expect(members()).toEqual(['ann@example.com', 'ben@example.com'])
  expect(takeBack('ben@example.com', first)).toBeUndefined()
  expect(members()).toEqual(['ann@example.com'])

  lines('ben@example.com')
  const end = (email: string) => {
    const words = ['uninvite', 'plans', email, '--data', data]
    // Unlike execFileSync, spawnSync doesn't throw when the command fails, so the refusals can be
    // read from stderr.
    return spawnSync(process.execPath, [join(HOUSE, 'bin/cloud'), ...words], { encoding: 'utf8' })
  }
  expect(end('ann@example.com').stderr).toContain('the owner of a team stays on it')
  expect(end('bne@example.com').stderr).toContain('nobody here has the address')
  expect(end('ben@example.com').stdout).toContain('ben@example.com is on it no more')
  expect(members()).toEqual(['ann@example.com'])
})

test('the lines fit the computer that they are typed at: a home folder at the cloud’s own, the rest at any', () => {
  // "Ben B." gives the words ben and b, and the id is cut to c0ffee: velloran-ben-b-c0ffee.
  const invited = { account: { id: 'c0ffee12', name: 'Ben B.' }, project: "Ann's", key: 'k' }
  const [windows, linux] = [invitation(4000, invited, 'win32'), invitation(4000, invited, 'linux')]
  expect(windows).toContain('$env:USERPROFILE = "$HOME\\velloran-ben-b-c0ffee"')
  expect(windows).not.toContain('  export')
  for (const said of [windows, linux])
    expect(said.match(/^ {2}(bin|npm).*$/gm)).toEqual([
      '  npm start',
      '  npm.cmd start',
      '  bin/quarn auth join',
      '  bin/quarn.cmd auth join',
    ])
})
