import { asGiven, textOrEmpty } from './marks.ts'
import { person, request } from './table.ts'

/** What the page can ask about files and folders, and the programs that open them. */
export const filesChannels = {
  pickFolder: request('velloran:pick-folder', [person]),
  openFile: request('velloran:open-file', [person, asGiven]),
  revealFile: request('velloran:reveal-file', [asGiven]),
  detectEditors: request('velloran:detect-editors', []),
  pickEditor: request('velloran:pick-editor', [person]),
  openInEditor: request('velloran:open-in-editor', [asGiven, asGiven, asGiven]),
  detectInstalledApps: request('velloran:detect-installed-apps', []),
  openWithVlc: request('velloran:open-with-vlc', [asGiven]),
  copyFileToClipboard: request('velloran:copy-file-to-clipboard', [asGiven]),
  readFile: request('velloran:read-file', [asGiven]),
  readFileBase64: request('velloran:read-file-base64', [asGiven]),
  statFile: request('velloran:stat-file', [asGiven]),
  readFileRange: request('velloran:read-file-range', [asGiven, asGiven, asGiven]),
  writeFile: request('velloran:write-file', [person, asGiven, asGiven]),
  makeDir: request('velloran:make-dir', [person, asGiven]),
  movePath: request('velloran:move-path', [person, textOrEmpty, textOrEmpty]),
  trashPath: request('velloran:trash-path', [person, asGiven]),
  stagedNote: request('velloran:staged-note', [asGiven]),
  openInExplorer: request('velloran:open-in-explorer', [asGiven]),
  openInVSCode: request('velloran:open-in-vscode', [asGiven]),
  openExternal: request('velloran:open-external', [asGiven]),
  clipboardWriteText: request('clipboard:write-text', [asGiven]),
  clipboardWriteImage: request('clipboard:write-image', [asGiven]),
  saveImageAs: request('image:save-as', [person, asGiven, asGiven]),
  saveImageToFolder: request('image:save-to-folder', [asGiven, asGiven, asGiven]),
  saveImageQuick: request('image:save-quick', [asGiven, asGiven]),
}
