/*
 * Draws the strip at the top of the window. Bar chooses its class and whether the page supplies
 * window buttons of its own, and ProjectBar fills it with the project's menu, tabs and actions.
 * What is shown is read from shared signals, and a press changes the place through functions such
 * as go, openProject and leave, after which the signals redraw the bar.
 */
import type { ComponentChildren } from 'preact'
import { useEffect, useState } from 'preact/hooks'
import { frame } from '../bridge.ts'
import { Icon } from '../icons/icon.tsx'
import { keyName } from '../key-names.ts'
import { nameOf } from '../paths.ts'
import { isNarrow } from '../state/look.ts'
import { openProject } from '../state/open-project.ts'
import { file, go, leave, lookAtSettings, project, type Screen, screen } from '../state/place.ts'
import { current, projects } from '../state/projects.ts'
import { isNews, isTalkOpen } from '../state/talk.ts'
import { isApart, line, linesOfProject, TryApart } from './apart.tsx'
import { GetOrSendButton } from './get-and-send.tsx'
import { Menu } from './menu.tsx'

/**
 * False as well where there is no frame to ask.
 */
const onMac = frame?.platform === 'darwin'
/** A browser's window comes with a title bar and buttons of the system's; Electron's has none. */
const isFramed = matchMedia('(display-mode: standalone)').matches && !navigator.userAgent.includes('Electron')

/** The window's frame: its empty parts move the window. */
export function Bar({ children }: { children: ComponentChildren }) {
  // isFramed is asked first and wins over onMac. In both of these cases WindowButtons is not
  // mounted, so its calls to the frame are not made.
  return (
    <header class={isFramed ? 'bar framed' : onMac ? 'bar mac' : 'bar'}>
      {children}
      {!isFramed && !onMac && <WindowButtons />}
    </header>
  )
}

function WindowButtons() {
  // False until the frame has answered, so the button first reads "Maximise".
  const [isWhole, setWhole] = useState(false)
  useEffect(() => {
    // Asks once for the present state, then listens for changes. What onMaximizedChanged returns
    // is handed to the effect as its cleanup. The middle button does not set the flag itself: its
    // label follows what the frame reports.
    void frame.isMaximized().then(setWhole)
    return frame.onMaximizedChanged(setWhole)
  }, [])
  return (
    <div class="win">
      <button type="button" aria-label="Minimise" onClick={() => frame.minimize()}>
        <Icon name="minimise" />
      </button>
      <button type="button" class="max" aria-label={isWhole ? 'Restore' : 'Maximise'} onClick={() => frame.maximize()}>
        <Icon name={isWhole ? 'two versions' : 'maximise'} />
      </button>
      <button type="button" aria-label="Close" onClick={() => frame.close()}>
        <Icon name="close" />
      </button>
    </div>
  )
}

/**
 * The first of each pair is compared with the screen and given to go, the second is what is read.
 * The order here is the order in the bar.
 */
const TABS: [Screen, string][] = [
  ['changes', 'Changes'],
  ['files', 'Files'],
  ['talk', 'Talk'],
]
/**
 * The current project is filtered out before the cut, so of 13 projects with the current one among
 * them, all 12 others are offered.
 */
const LATEST = 12

export function ProjectBar() {
  // Falls back to the last part of the path while the list has no entry for the project.
  const name = current.value?.name ?? nameOf(project.value ?? '')
  // A function, so that the entries are made from the list as it is when the menu asks for its
  // items.
  const others = () =>
    (projects.value?.projects ?? [])
      .filter(({ path }) => path !== project.value)
      .slice(0, LATEST)
      .map(({ path, name: label }) => ({ label, act: () => openProject(path) }))
  return (
    <Bar>
      <button
        type="button"
        class="bare all"
        aria-label="All projects"
        title={`All projects (${keyName('P')})`}
        onClick={() => go('projects')}
      >
        <Icon name="all projects" />
      </button>
      <Menu
        class="name"
        label={`${name}${isApart.value ? ` on ${line.value}` : ''}: another project`}
        title="Another project"
        items={() => [
          ...linesOfProject(),
          'rule',
          ...others(),
          'rule',
          { label: 'People and settings', act: () => lookAtSettings() },
        ]}
      >
        <h1 class="cut">{name}</h1> {isApart.value && <small class="cut wide">on {line.value}</small>}
        <Icon name="down" />
      </Menu>
      <nav aria-label="Project">
        {TABS.map(([tab, label]) => (
          <button
            type="button"
            key={tab}
            aria-current={screen.value === tab ? 'page' : undefined}
            {...(tab === 'talk' && isNews.value && { class: 'news', 'aria-label': `${label}, with something new` })}
            onClick={() => {
              // There, the talk covers everything else.
              if (isNarrow.value) isTalkOpen.value = false
              // The files are shown with the one that was looked at.
              go(tab, tab === 'files' && file.value ? { file: file.value } : {})
            }}
          >
            {label}
          </button>
        ))}
      </nav>
      <div class="gap" />
      <GetOrSendButton />
      <FindButton />
      <TryApart />
    </Bar>
  )
}

export function FindButton() {
  return (
    <button type="button" class="find" onClick={() => go('search')}>
      <Icon name="search" />
      <span>Search</span>
      <kbd>{keyName('K')}</kbd>
    </button>
  )
}

export function BackButton() {
  return (
    <button type="button" class="bare" aria-label="Back" title="Back (Esc)" onClick={leave}>
      <Icon name="back" />
    </button>
  )
}
