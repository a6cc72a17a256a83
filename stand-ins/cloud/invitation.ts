import { hostname, userInfo } from 'node:os'
import { addressesOf } from './addresses-of.ts'

/** The other addresses follow from these. */
const NEEDED = ['VELLORAN_AUTH_ORIGIN', 'VELLORAN_HUB_ORIGIN', 'VELLORAN_SHARE_ORIGIN', 'VELLORAN_VAULT_URL']

/** What somebody types to reach this cloud, also from another computer, to sign in, and to take a project. */
export function invitation(port: number, project: string, key: string): string {
  const addresses = addressesOf(`http://127.0.0.1:${port}`)
  const quoted = `'${project.replaceAll("'", `'\\''`)}'`
  return `On another computer, this line brings the cloud there for as long as it runs; on this one it is not needed:

  ssh -N -L ${port}:127.0.0.1:${port} ${userInfo().username}@${hostname()}

In another terminal, in the folder of Velloran:

${NEEDED.map(name => `  export ${name}=${addresses[name]}`).join('\n')}
  bin/quarn auth login

It asks for a key, which is for nobody else: ${key}

  bin/quarn clone ${quoted} --into . --all`
}
