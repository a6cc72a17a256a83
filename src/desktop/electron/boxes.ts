/*
 * Shows the native message box and file chooser for a `Box` or a `Choice`, and turns what comes
 * back into the place of a button or a list of paths. Both functions rename the fields to
 * Electron's, let `parentOf` decide whether the box hangs on a window, and then wait for the
 * person. Nothing is kept between calls.
 */
import type { OpenDialogOptions, SaveDialogOptions } from 'electron'
import type { Box, Choice } from '../desktop.ts'
import { electron } from './platform.ts'
import type { ElectronWindow } from './window.ts'

/** The operating system's own message box. */
export async function ask({ kind, text, ...box }: Box, over?: ElectronWindow): Promise<number> {
  const options = {
    type: kind,
    title: box.title,
    message: text,
    detail: box.detail,
    buttons: box.buttons,
    cancelId: box.cancel,
    defaultId: box.standard,
    noLink: true,
  }
  const { dialog } = electron()
  const parent = parentOf(over)
  // Without a parent the argument is left out, not passed as undefined. The answer counts from 0:
  // with buttons "Delete" and "Keep" and `cancel` 1, closing the box gives 1, the same as "Keep".
  const { response } = await (parent ? dialog.showMessageBox(parent, options) : dialog.showMessageBox(options))
  return response
}

/** The operating system's own chooser. */
export async function choose(choice: Choice, over?: ElectronWindow): Promise<string[]> {
  const { what, several, make, title, message, button, start, filters = [] } = choice
  const options = {
    title,
    ...(message && { message }),
    ...(button && { buttonLabel: button }),
    ...(start && { defaultPath: start }),
    filters: filters.map(({ name, endings }) => ({ name, extensions: endings })),
  }
  const { dialog } = electron()
  const parent = parentOf(over)
  if (what === 'save') {
    // Only Linux would else replace a file without a question.
    const saving: SaveDialogOptions = { ...options, properties: ['showOverwriteConfirmation', 'createDirectory'] }
    const saved = await (parent ? dialog.showSaveDialog(parent, saving) : dialog.showSaveDialog(saving))
    return saved.canceled || !saved.filePath ? [] : [saved.filePath]
  }
  // Several folders with `make` give openDirectory, multiSelections and createDirectory; for files
  // `make` changes nothing.
  const properties: OpenDialogOptions['properties'] = [what === 'folder' ? 'openDirectory' : 'openFile']
  if (several) properties.push('multiSelections')
  if (make && what === 'folder') properties.push('createDirectory')
  const opening = { ...options, properties }
  const opened = await (parent ? dialog.showOpenDialog(parent, opening) : dialog.showOpenDialog(opening))
  return opened.canceled ? [] : opened.filePaths
}

/** What belongs to a window that nobody sees would not be seen either. */
const parentOf = (over?: ElectronWindow) => (over?.is.shown ? over.window : undefined)
