import type { ComponentChildren } from 'preact'
import { folderOf, nameOf, onDisk } from '../paths.ts'
import { besideTold } from '../state/clash.ts'
import { choose, file, project } from '../state/place.ts'
import type { Version } from '../state/version-content.ts'
import { Thumbnail } from './thumbnail.tsx'

type Given = {
  path: string
  thumb: Version
  stamp?: unknown
  /** Under the name; its folder where nothing is given. */
  about?: string | undefined
  /** At the end: "new", "gone". */
  what?: string
  /** Whether Tab comes here; Up and Down reach the others. */
  isDoor: boolean
  children?: ComponentChildren
}

/** A file in a list. */
export function FileRow({
  path,
  thumb,
  stamp,
  about = besideTold(path) ?? folderOf(path),
  what,
  isDoor,
  children,
}: Given) {
  return (
    <li class="file" aria-current={file.value === path || undefined} data-place={onDisk(project.value!, path)}>
      {children}
      <Thumbnail of={thumb} stamp={stamp} />
      <button
        type="button"
        class="name"
        tabIndex={isDoor ? 0 : -1}
        title={path}
        aria-description={what || undefined}
        aria-current={file.value === path || undefined}
        onClick={() => choose(path)}
      >
        <b class="cut">{nameOf(path)}</b>
        <small class="cut">{about}</small>
      </button>
      {what && <span class="what">{what}</span>}
    </li>
  )
}

export const whatOf = (change: string): string | undefined => ({ A: 'new', D: 'gone' })[change]
