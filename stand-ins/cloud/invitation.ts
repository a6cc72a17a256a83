import { hostname, userInfo } from 'node:os'
import { addressesOf } from './addresses-of.ts'

/** The other addresses follow from these. */
const NEEDED = ['VELLORAN_AUTH_ORIGIN', 'VELLORAN_HUB_ORIGIN', 'VELLORAN_SHARE_ORIGIN', 'VELLORAN_VAULT_URL']

/** What somebody types to reach this cloud, also from another computer, to sign in, and to take a project. */
export function invitation(port: number, project: string, key: string): string {
  const addresses = addressesOf(`http://127.0.0.1:${port}`)
  const quoted = `'${project.replaceAll("'", `'\\''`)}'`
  return `On another computer, this line brings the cloud there for as long as it runs:

  ssh -N -L ${port}:127.0.0.1:${port} ${userInfo().username}@${hostname()}

On this one, this line gives the other person a home folder of their own instead:

  mkdir -p ~/second-person && export HOME=~/second-person

Then, in the folder of Velloran (on the other computer, in another terminal):

${NEEDED.map(name => `  export ${name}=${addresses[name]}`).join('\n')}
  bin/quarn auth login

It asks for a key, which is for nobody else: ${key}

  bin/quarn clone ${quoted} --all

Each new terminal needs the export lines again.`
}
