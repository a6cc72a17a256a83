/*
 * Turns the person's answer about protected places into a stored choice and returns the state that
 * results. Changes build on the choice as stored at that moment, so folders allowed earlier
 * survive a change of mode. Away from macOS nothing is asked or written.
 */
import { homedir } from 'node:os'
import type { Person } from '../../channels/person.ts'
import type { Shell } from '../../desktop/desktop.ts'
import {
  accessState,
  currentFullDisk,
  FULL_DISK_SETTINGS_URL,
  readAccess,
  type SearchAccessState,
  withFolders,
  writeAccess,
} from './search-access.ts'

/** What search may read on this Mac, as the system and the person's choice have it now. */
export function searchAccessNow(platform = process.platform): SearchAccessState {
  // Forced past the 5 s memory, so access just granted in the settings shows at once.
  const fullDisk = currentFullDisk(true, platform)
  let access = readAccess()
  // Access granted in the system outweighs the stored mode, even `declined`.
  if (platform === 'darwin' && fullDisk && access.mode !== 'everything')
    access = writeAccess({ ...access, mode: 'everything' })
  return accessState({ platform, access, fullDisk })
}

/** The person wants everything searched: the system's settings open where they allow it. */
export function allowFullDisk(shell: Pick<Shell, 'openAddress'>, platform = process.platform): SearchAccessState {
  if (platform === 'darwin') {
    writeAccess({ ...readAccess(), mode: 'everything' })
    shell.openAddress(FULL_DISK_SETTINGS_URL).catch(() => {})
  }
  return searchAccessNow(platform)
}

export async function allowFolders(
  person: Pick<Person, 'choose'>,
  platform = process.platform,
): Promise<SearchAccessState> {
  if (platform !== 'darwin') return searchAccessNow(platform)
  const folders = await person.choose({
    what: 'folder',
    several: true,
    title: 'Folders to search',
    message: 'Choose the folders search may read. Select several with Command.',
    button: 'Include',
    start: homedir(),
  })
  // An empty answer keeps the stored choice. Reading only after the dialog includes changes made
  // while it was open.
  if (folders.length > 0) writeAccess(withFolders(readAccess(), folders))
  return searchAccessNow(platform)
}

export function declineAccess(platform = process.platform): SearchAccessState {
  if (platform === 'darwin') writeAccess({ ...readAccess(), mode: 'declined' })
  return searchAccessNow(platform)
}
