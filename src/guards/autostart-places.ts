/*
 * Lists the places whose content is run at login, at system start or by a new shell, for one
 * platform and one person's folders. It only joins paths and never looks at the disk, so a listed
 * place need not exist.
 */
import { posix, win32 } from 'node:path'

export type PersonsFolders = {
  platform: NodeJS.Platform
  home: string
  /** The Windows folders of these names. */
  appData?: string | undefined
  programData?: string | undefined
}

const SHELL_PROFILES = [
  '.bashrc',
  '.bash_profile',
  '.bash_login',
  '.bash_logout',
  '.profile',
  '.zshrc',
  '.zprofile',
  '.zshenv',
  '.zlogin',
  '.config/fish/config.fish',
]

/** Folders and files whose content the system or a shell runs by itself. */
export function startPlaces({ platform, home, appData, programData }: PersonsFolders): string[] {
  // Windows gets no Unix shell profiles. A folder that is not known adds no entry, where joining
  // without it would fail.
  if (platform === 'win32') {
    const menu = 'Microsoft\\Windows\\Start Menu\\Programs'
    return [
      ...(appData ? [win32.join(appData, menu, 'Startup')] : []),
      ...(programData ? [win32.join(programData, menu, 'StartUp')] : []),
      win32.join(home, 'Documents\\WindowsPowerShell'),
      win32.join(home, 'Documents\\PowerShell'),
    ]
  }
  // `posix` keeps forward slashes even when this runs on Windows.
  const atHome = (names: string[]) => names.map(name => posix.join(home, name))
  if (platform === 'darwin') {
    const system = ['/Library/LaunchAgents', '/Library/LaunchDaemons', '/Library/StartupItems']
    return [...atHome(['Library/LaunchAgents', ...SHELL_PROFILES]), ...system]
  }
  const system = ['/etc/xdg/autostart', '/etc/profile.d', '/etc/init.d', '/etc/systemd']
  return [...atHome(['.config/autostart', '.config/systemd', ...SHELL_PROFILES]), ...system]
}
