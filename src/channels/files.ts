import { asGiven, number, numberIfNumber, textIfText, textOrEmpty } from './marks.ts'
import { person, request } from './table.ts'

/** What the page can ask about files and folders, and the programs that open them. */
export const filesChannels = {
  pickFolder: request('velloran:pick-folder', [person]),
  openFile: request('velloran:open-file', [person, textOrEmpty]),
  revealFile: request('velloran:reveal-file', [textOrEmpty]),
  detectEditors: request('velloran:detect-editors', []),
  pickEditor: request('velloran:pick-editor', [person]),
  openInEditor: request('velloran:open-in-editor', [textIfText, textIfText, numberIfNumber]),
  detectInstalledApps: request('velloran:detect-installed-apps', []),
  openWithVlc: request('velloran:open-with-vlc', [textOrEmpty]),
  copyFileToClipboard: request('velloran:copy-file-to-clipboard', [textOrEmpty]),
  readFile: request('velloran:read-file', [textOrEmpty]),
  readFileBase64: request('velloran:read-file-base64', [textOrEmpty]),
  statFile: request('velloran:stat-file', [textOrEmpty]),
  readFileRange: request('velloran:read-file-range', [textOrEmpty, number, number]),
  /** With a third text, only in the place of that one. */
  writeFile: request('velloran:write-file', [person, textOrEmpty, textIfText, textIfText]),
  makeDir: request('velloran:make-dir', [person, textOrEmpty]),
  movePath: request('velloran:move-path', [person, textOrEmpty, textOrEmpty]),
  trashPath: request('velloran:trash-path', [person, textOrEmpty]),
  stagedNote: request('velloran:staged-note', [textOrEmpty]),
  openInExplorer: request('velloran:open-in-explorer', [textOrEmpty]),
  openInVSCode: request('velloran:open-in-vscode', [textOrEmpty]),
  openExternal: request('velloran:open-external', [textOrEmpty]),
  clipboardWriteText: request('clipboard:write-text', [textOrEmpty]),
  clipboardWriteImage: request('clipboard:write-image', [textOrEmpty]),
  saveImageAs: request('image:save-as', [person, asGiven, asGiven]),
  saveImageToFolder: request('image:save-to-folder', [person, asGiven, textOrEmpty, asGiven]),
  saveImageQuick: request('image:save-quick', [asGiven, asGiven]),
}
