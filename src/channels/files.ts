import { asGiven, number, numberIfNumber, textIfText, textOrEmpty } from './marks.ts'
import { asks, changes, looks, person } from './table.ts'

/** What the page can ask about files and folders, and the programs that open them. */
export const filesChannels = {
  pickFolder: changes('velloran:pick-folder', [person]),
  openFile: asks('velloran:open-file', [textOrEmpty]),
  revealFile: looks('velloran:reveal-file', [textOrEmpty]),
  detectEditors: looks('velloran:detect-editors', []),
  pickEditor: changes('velloran:pick-editor', [person]),
  openInEditor: changes('velloran:open-in-editor', [textIfText, textIfText, numberIfNumber]),
  detectInstalledApps: looks('velloran:detect-installed-apps', []),
  openWithVlc: changes('velloran:open-with-vlc', [textOrEmpty]),
  copyFileToClipboard: changes('velloran:copy-file-to-clipboard', [textOrEmpty]),
  readFile: looks('velloran:read-file', [textOrEmpty]),
  readFileBase64: looks('velloran:read-file-base64', [textOrEmpty]),
  statFile: looks('velloran:stat-file', [textOrEmpty]),
  readFileRange: looks('velloran:read-file-range', [textOrEmpty, number, number]),
  /** With a third text, only in the place of that one. */
  writeFile: asks('velloran:write-file', [textOrEmpty, textIfText, textIfText]),
  makeDir: changes('velloran:make-dir', [textOrEmpty]),
  movePath: asks('velloran:move-path', [textOrEmpty, textOrEmpty]),
  trashPath: asks('velloran:trash-path', [textOrEmpty]),
  stagedNote: changes('velloran:staged-note', [textOrEmpty]),
  openInExplorer: looks('velloran:open-in-explorer', [textOrEmpty]),
  openInVSCode: changes('velloran:open-in-vscode', [textOrEmpty]),
  openExternal: changes('velloran:open-external', [textOrEmpty]),
  clipboardWriteText: changes('clipboard:write-text', [textOrEmpty]),
  clipboardWriteImage: changes('clipboard:write-image', [textOrEmpty]),
  saveImageAs: changes('image:save-as', [person, asGiven, asGiven]),
  saveImageToFolder: asks('image:save-to-folder', [asGiven, textOrEmpty, asGiven]),
  saveImageQuick: changes('image:save-quick', [asGiven, asGiven]),
}
