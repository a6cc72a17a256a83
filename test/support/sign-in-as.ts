import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getBaseDataDir } from '../../src/install/base-data-folder.ts'
import { resetForTests, setUploadToken } from '../../src/vault/cloud/credential.ts'

/** Signs the test's own process in as an account, as a sign-in leaves it on the machine. */
export function signInAs(account: string): void {
  const token = `${account}'s`
  writeFileSync(join(getBaseDataDir(), 'cli-token.json'), JSON.stringify({ token, userId: account }))
  resetForTests()
  setUploadToken(token)
}
