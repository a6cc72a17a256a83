/*
 * Draws the bar above a chosen file: the way back, its name, a line about it, the ways to compare,
 * the talk button and a menu. What the menu offers depends on whether the file lies on the disk,
 * which is asked anew when the changes are. The way back and the last menu entry share closeFile,
 * so both lead to the same place.
 */
import type { ComponentChildren } from 'preact'
import { velloran } from '../bridge.ts'
import { Icon } from '../icons/icon.tsx'
import { folderOf, nameOf, onDisk } from '../paths.ts'
import { changed } from '../state/changes.ts'
import { getHere } from '../state/get-and-send.ts'
import { openFile, opening, showInFolder } from '../state/open-in-program.ts'
import { choose, file, go, isOpened, project, screen } from '../state/place.ts'
import { current } from '../state/projects.ts'
import { isTalkOpen, keptOn } from '../state/talk.ts'
import { shown, toNow } from '../state/time-line.ts'
import { CompareWays, comparedTold } from './compare/compare-ways.tsx'
import { useAnswer } from './loading.tsx'
import { Menu } from './menu.tsx'
import { turnTalk, whoIsOn } from './talk-panel.tsx'

/**
 * The given about replaces the usual line even when it is an empty string, since only null and
 * undefined fall through. The children stand between the ways to compare and the talk button.
 */
type Given = { path: string; about?: ComponentChildren; children?: ComponentChildren }

/** The chosen file's name, and what can be done with it. */
export function ChosenFileHead({ path, about, children }: Given) {
  const place = onDisk(project.value!, path)
  // Three states: undefined until the answer comes, null when nothing lies there, else what was
  // found. The menu offers to open the file only in the last.
  const { answer: here } = useAnswer(() => velloran.statFile(place), [place, changed.value])
  // True for a deleted file, and also whenever a past save is shown. It keeps "Get it here" out of
  // the menu.
  const isGone = shown.value || changed.value?.some(({ rel, change }) => rel === path && change === 'D')
  // Strictly null, so that the entry does not flash up while the disk is still being asked. A
  // project without a vaultAt has nowhere to get the file from.
  const isFar = here === null && !isGone && current.value?.vaultAt !== undefined
  const folder = folderOf(path)
  // The talk says it, too.
  const onIt = screen.value === 'talk' || isTalkOpen.value ? undefined : whoIsOn(path)
  return (
    <div class="head">
      <button type="button" class="bare back" aria-label="Back to the list" onClick={closeFile}>
        <Icon name="earlier" />
      </button>
      <h2 class="cut" title={path}>
        {nameOf(path)}
      </h2>
      {opening.value === place ? (
        <span class="grow soft cut" role="status">
          Opening it
        </span>
      ) : (
        <span class="grow soft cut wide">
          {onIt && <b>{onIt} </b>}
          {about ?? comparedTold.value ?? (!onIt && folder && `in ${folder}`)}
        </span>
      )}
      <CompareWays />
      {children}
      {screen.value !== 'talk' && <TalkButton path={path} />}
      <Menu
        label="More"
        items={() => [
          !!here && { label: 'Open (Enter)', act: () => openFile(place) },
          !!here && { label: 'Show in its folder', act: () => showInFolder(place) },
          isFar && { label: 'Get it here', act: () => getHere(path) },
          { label: isOpened.value ? 'All files (Esc)' : 'All changes (Esc)', act: closeFile },
        ]}
      >
        <Icon name="more" />
      </Menu>
    </div>
  )
}

function TalkButton({ path }: { path: string }) {
  // With 0 the number is left out of both the button and its label.
  const said = keptOn(path).length
  return (
    <button
      type="button"
      class="bare"
      aria-label={said > 0 ? `Talk and tags, ${said}` : 'Talk and tags'}
      title="Talk and tags (T)"
      aria-pressed={isTalkOpen.value}
      onClick={turnTalk}
    >
      <Icon name="talk" />
      {said > 0 && said}
    </button>
  )
}

/** Goes back from the chosen file to where it was chosen. */
export function closeFile(): void {
  // An opened file goes back to the files as they are now and stays chosen there, so one has to be
  // chosen when this runs. Otherwise the choice is just cleared. The signals are peeked at because
  // this answers a press and must not subscribe whoever calls it.
  if (isOpened.peek()) {
    toNow()
    go('files', { file: file.peek()! })
  } else choose(undefined)
}
