/*
 * Ties the page's file channels to the functions that do the work, and hands these the desktop's
 * shell, clipboard or folders where they need them. Several entries are the functions themselves.
 * Those wrapped in `caught` or `caughtDeed` turn a failure into an answer with `ok: false`, while
 * writeFile and the readers let it reach the page as a rejection. What pickFolder grants is
 * remembered outside this object and decides which later changes need a question.
 */
import { grantFolder } from '../app/ask-before-changing.ts'
import { makeDir, movePath, trashPath, writeFile } from '../app/change-files.ts'
import { detectEditors, openInEditor, openInVSCode, pickEditor } from '../app/editors.ts'
import { copyFileToClipboard, isFullPath, openFile, openWithVlc, showInFileManager, vlcPath } from '../app/open-file.ts'
import { openExternal } from '../app/open-in-browser.ts'
import { stagedNote } from '../app/pasted-note.ts'
import { readFileBase64, readFileRange, readFileText, statFile } from '../app/read-files.ts'
import { saveImageAs, saveImageQuick, saveImageToFolder } from '../app/save-images.ts'
import { addressBytes } from '../base/data-address.ts'
import type { filesChannels } from '../channels/files.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { Picture } from '../desktop/picture.ts'
import { caught, caughtDeed } from './wrap-handlers.ts'

export const filesHandlers = ({ shell, clipboard, facts }: Pick<Desktop, 'shell' | 'clipboard' | 'facts'>) =>
  ({
    async pickFolder(person) {
      const title = 'Choose a folder Velloran may open and save into'
      const [folder = null] = await person.choose({ what: 'folder', title }, 'focused')
      // Only a folder the person picked is granted; a closed dialog gives an empty list, so
      // `folder` is null and nothing changes.
      if (folder) grantFolder(folder)
      return folder
    },
    openFile: path => openFile(path, shell),
    revealFile(path) {
      // Anything but a full path is dropped silently, with no answer to the page.
      if (isFullPath(path)) shell.showInFolder(path)
    },
    detectEditors: () => detectEditors(),
    pickEditor,
    openInEditor,
    detectInstalledApps: async () => ({ vlc: await vlcPath() }),
    openWithVlc,
    copyFileToClipboard,
    readFile: readFileText,
    readFileBase64,
    statFile,
    readFileRange,
    writeFile,
    makeDir: caught(makeDir),
    movePath: caughtDeed(movePath),
    trashPath: caughtDeed(path => trashPath(path, place => shell.trash(place))),
    stagedNote: caught(stagedNote),
    openInExplorer: path => showInFileManager(shell, path),
    openInVSCode,
    openExternal: address => openExternal(shell, address),
    clipboardWriteText: text => clipboard.writeText(text),
    clipboardWriteImage(address) {
      // Decoded before the clipboard is touched, so bad data throws and leaves its contents as
      // they were.
      const picture = Picture.read(addressBytes(address))
      if (!picture) throw new Error('not copied: that is no picture')
      clipboard.writePicture(picture)
    },
    // The pictures folder is looked up at each call, not when the handlers are built.
    saveImageAs: (person, image, name) => saveImageAs(person, image, name, facts.folder('pictures')),
    saveImageToFolder,
    saveImageQuick,
  }) satisfies HandlersOf<typeof filesChannels>
