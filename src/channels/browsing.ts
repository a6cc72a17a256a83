import {
  asGiven,
  bounded,
  filledText,
  flag,
  numberIfNumber,
  numberOrZero,
  options,
  record,
  textOrEmpty,
} from './marks.ts'
import { person, reply, request } from './table.ts'

/** What the page can ask about folders, drives and this computer. */
export const browsingChannels = {
  accessGet: request('velloran:access-get', []),
  accessSet: request('velloran:access-set', [record]),
  listDrives: request('velloran:list-drives', []),
  browseDir: request('velloran:browse-dir', [textOrEmpty, bounded(1, 5000, 2000), options({ unasked: flag })]),
  browseTree: request('velloran:browse-tree', [textOrEmpty, bounded(1, 24, 3), bounded(1, 16, 8)]),
  listDir: request('velloran:list-dir', [textOrEmpty, numberOrZero, numberIfNumber]),
  userFolders: request('velloran:user-folders', []),
  systemHealth: request('velloran:system-health', []),
  recentFiles: request('velloran:recent-files', []),
  vaultChildWeights: request('vault:child-weights', [textOrEmpty, bounded(1, 2000, 500)]),
}

/** Behind the page's `watchDir`, which joins the three. */
export const folderWatchChannels = {
  start: request('velloran:watch-dir', [person, filledText]),
  stop: request('velloran:unwatch-dir', [asGiven]),
  changed: reply<[{ id: number; dirs: string[] }]>('velloran:dir-changed'),
}
