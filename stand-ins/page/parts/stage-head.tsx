import type { ComponentChildren } from 'preact'
import { velloran } from '../bridge.ts'
import { folderOf, nameOf, onDisk } from '../paths.ts'
import { choose, project, screen } from '../state/place.ts'
import { entriesOn, isTalkOpen } from '../state/talk.ts'
import { Icon } from './icon.tsx'
import { Menu } from './menu.tsx'
import { Ways } from './ways.tsx'

type Given = { path: string; about?: string; children?: ComponentChildren; isHere?: boolean }

/** The chosen file's name, and what can be done with it. */
export function StageHead({ path, about = folderOf(path), children, isHere = true }: Given) {
  const place = onDisk(project.value!, path)
  return (
    <div class="head">
      <button type="button" class="bare back" aria-label="Back to the list" onClick={() => choose(undefined)}>
        <Icon name="earlier" />
      </button>
      <h2 class="cut" title={path}>
        {nameOf(path)}
      </h2>
      <span class="grow soft cut wide">{about}</span>
      <Ways />
      {children}
      {screen.value === 'changes' && <TalkButton path={path} />}
      <Menu
        label="More"
        items={() => [
          isHere && { label: 'Open (Enter)', act: () => velloran.openFile(place) },
          isHere && { label: 'Show in its folder', act: () => velloran.revealFile(place) },
          { label: 'All changes (Esc)', act: () => choose(undefined) },
        ]}
      >
        <Icon name="more" />
      </Menu>
    </div>
  )
}

function TalkButton({ path }: { path: string }) {
  const said = entriesOn(path)
  return (
    <button
      type="button"
      class="bare"
      aria-label={said > 0 ? `Talk and tags, ${said}` : 'Talk and tags'}
      title="Talk and tags (T)"
      aria-pressed={isTalkOpen.value}
      onClick={() => (isTalkOpen.value = !isTalkOpen.value)}
    >
      <Icon name="talk" />
      {said > 0 && said}
    </button>
  )
}
