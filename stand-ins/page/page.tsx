/*
 * Draws the screen that `screen` names, with what can lie over any of them: the menu, a question,
 * signing in. `Page` reads signals, so a change of their values draws it anew. Each screen stands
 * in a `Sound`, which catches what it throws while drawing.
 */
import { type ComponentType, render } from 'preact'
import { useErrorBoundary } from 'preact/hooks'
import { inWindow } from './bridge.ts'
import { later } from './parts/loading.tsx'
import { Unread } from './parts/notes.tsx'
import { Question } from './parts/question.tsx'
import { RightClickMenu } from './parts/right-click.tsx'
import { ProjectBar } from './parts/top-bar.tsx'
import { aloud } from './read-aloud.ts'
import { Changes } from './screens/changes.tsx'
import { Files } from './screens/files.tsx'
import { FirstStart } from './screens/first-start.tsx'
import { Projects } from './screens/projects.tsx'
import { Search } from './screens/search.tsx'
import { Talk } from './screens/talk.tsx'
import { start } from './start.ts'
import { messageOf } from './state/button-action.ts'
import { type Screen, screen } from './state/place.ts'
import { isSigningIn } from './state/sign-in.ts'

/**
 * The type asks for an entry for each `Screen`, so a new one without a component does not compile.
 * The last two are fetched when needed, which keeps them out of the start.
 */
const SCREENS: Record<Screen, ComponentType> = {
  start: FirstStart,
  projects: Projects,
  changes: Changes,
  files: Files,
  talk: Talk,
  search: Search,
  settings: later(async () => (await import('./loaded-later.ts')).Settings),
  taken: later(async () => (await import('./loaded-later.ts')).ScreenPicture),
}

const SignIn = later(async () => (await import('./loaded-later.ts')).SignIn)

function Page() {
  const name = screen.value
  if (name === undefined) return <main class="page" />
  const Shown = SCREENS[name]
  const isProject = name === 'changes' || name === 'files' || name === 'talk'
  return (
    <>
      {/* What follows a screen whose parts come and go, Preact may draw in a wrong place. */}
      <Aloud />
      <RightClickMenu />
      {isSigningIn.value && <SignIn />}
      <Question />
      {isProject && <ProjectBar />}
      <Sound key={name} of={Shown} />
    </>
  )
}

/** A screen that stumbles says so: nothing would be drawn of it. */
function Sound({ of: Shown }: { of: ComponentType }) {
  // `again` clears the error, and the screen is tried anew. As `Page` gives a key by the screen's
  // name, going to another screen also begins without the old error.
  const [failed, again] = useErrorBoundary(console.error)
  if (!failed) return <Shown />
  return (
    <main class="page">
      <Unread why={messageOf(failed)} again={again} />
    </main>
  )
}

function Aloud() {
  return (
    <div class="hide" role="log">
      {aloud.value.map((text, at) => (
        <div key={at}>{text}</div>
      ))}
    </div>
  )
}

// Nothing waits for `start`: the page is drawn at once, and stays empty while `screen` is
// undefined.
if (inWindow) {
  void start()
  render(<Page />, document.body)
} else {
  render(<p class="alone">This page belongs in Velloran's window.</p>, document.body)
}
