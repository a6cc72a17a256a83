const OS_CLUTTER = new Set(['desktop.ini', 'thumbs.db', '.ds_store'])

/** Whether an entry is one that systems leave in folders, which then still count as empty. */
export function isOsClutter(name: string): boolean {
  return OS_CLUTTER.has(name.toLowerCase())
}
