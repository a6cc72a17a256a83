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
import { changes, looks, person, reply } from './table.ts'

/** What the page can ask about folders, drives and this computer. */
export const browsingChannels = {
  accessGet: looks('velloran:access-get', []),
  accessSet: changes('velloran:access-set', [record]),
  listDrives: looks('velloran:list-drives', []),
  browseDir: looks('velloran:browse-dir', [textOrEmpty, bounded(1, 5000, 2000), options({ unasked: flag })]),
  browseTree: looks('velloran:browse-tree', [textOrEmpty, bounded(1, 24, 3), bounded(1, 16, 8)]),
  listDir: looks('velloran:list-dir', [textOrEmpty, numberOrZero, numberIfNumber]),
  userFolders: looks('velloran:user-folders', []),
  systemHealth: looks('velloran:system-health', []),
  recentFiles: looks('velloran:recent-files', []),
  vaultChildWeights: looks('vault:child-weights', [textOrEmpty, bounded(1, 2000, 500)]),
}

/** Behind the page's `watchDir`, which joins the three. */
export const folderWatchChannels = {
  start: looks('velloran:watch-dir', [person, filledText]),
  stop: looks('velloran:unwatch-dir', [asGiven]),
  changed: reply<[{ id: number; dirs: string[] }]>('velloran:dir-changed'),
}
