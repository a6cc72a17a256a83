import { hostname, userInfo } from 'node:os'
import { plainLine } from '../../src/base/plain-text.ts'
import { shellQuoted } from '../../src/base/shell-word.ts'
import { addressesOf } from './addresses-of.ts'

/** The other addresses follow from these. */
const NEEDED = [
  'VELLORAN_AUTH_ORIGIN',
  'VELLORAN_HUB_ORIGIN',
  'VELLORAN_SHARE_ORIGIN',
  'VELLORAN_VAULT_URL',
  'VELLORAN_CLOUD_KEY',
]

/** `cloudKey` is what the cloud proves to have before it is told anything. */
type Invited = { person: string; project: string; key: string; cloudKey: string }

/** What somebody types to reach this cloud, also from another computer, to sign in, and to take a project. */
export function invitation(
  port: number,
  { person, project, key, cloudKey }: Invited,
  platform = process.platform,
): string {
  const addresses: Record<string, string> = {
    ...addressesOf(`http://127.0.0.1:${port}`),
    VELLORAN_CLOUD_KEY: cloudKey,
  }
  const isWindows = platform === 'win32'
  // PowerShell, as Windows ships it, runs nothing by the bare names.
  const [tool, npm] = isWindows ? ['bin/quarn.cmd', 'npm.cmd'] : ['bin/quarn', 'npm']
  const setting = (name: string) =>
    isWindows ? `$env:${name} = '${addresses[name]}'` : `export ${name}=${addresses[name]}`
  const other = isWindows ? 'a Mac or Linux has `export NAME=value`' : "PowerShell has `$env:NAME = 'value'`"
  return `From another computer, this line reaches the cloud
for as long as it runs:

  ssh -N -L ${port}:127.0.0.1:${port} ${userInfo().username}@${hostname()}

At the cloud's own computer, this gives you a home folder
of your own instead:

${homeOfTheirs(person, isWindows)}

Then, in the folder of Velloran (on another computer, in another
terminal; for these lines ${other}):

${NEEDED.map(name => `  ${setting(name)}`).join('\n')}
  ${tool} auth login

It asks for a key, which is for nobody else: ${key}

  ${tool} clone ${shellQuoted(plainLine(project), platform)} --all
  ${npm} start

The last line opens the window with the project. Each new terminal
needs the ${isWindows ? '$env' : 'export'} lines again.`
}

/** Sign-in and settings lie in the home folder: in the same one, the second person would take the first one's place. */
function homeOfTheirs(person: string, isWindows: boolean): string {
  const name =
    person
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '') || 'second-person'
  if (!isWindows) return `  mkdir -p ~/velloran-${name} && export HOME=~/velloran-${name}`
  return `  $env:USERPROFILE = "$HOME\\velloran-${name}"
  $env:APPDATA = "$env:USERPROFILE\\AppData\\Roaming"
  $env:LOCALAPPDATA = "$env:USERPROFILE\\AppData\\Local"
  $env:TEMP = "$env:LOCALAPPDATA\\Temp"
  mkdir -Force $env:APPDATA, $env:TEMP`
}
