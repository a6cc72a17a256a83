/*
 * Shows one part of the settings at a time beside a navigation of two groups, the open project's
 * parts and Velloran's own. Everything hangs on settingsPart: a button writes its label there, and
 * the next render looks that label up to find what to show. A label is thus title, key and lookup
 * value at once, so no two parts may share one.
 */
import { velloran } from '../bridge.ts'
import { useAnswer } from '../parts/loading.tsx'
import { BackButton, Bar } from '../parts/top-bar.tsx'
import { Actions } from '../settings/actions.tsx'
import { Agents } from '../settings/agents.tsx'
import { Downloads } from '../settings/downloads.tsx'
import { FilesHere } from '../settings/files-here.tsx'
import { LookSettings } from '../settings/look.tsx'
import { NameAndPlace } from '../settings/name-and-place.tsx'
import { NeverSaved } from '../settings/never-saved.tsx'
import { SavingAndSharing } from '../settings/saving-and-sharing.tsx'
import { ScreenKeySettings } from '../settings/screen-keys.tsx'
import { Updates } from '../settings/updates.tsx'
import { You } from '../settings/you.tsx'
import { FILES_HERE, project, RUNS, settingsPart, UPDATES } from '../state/place.ts'
import { current } from '../state/projects.ts'
import { mayHaveKeys } from '../state/screen-keys.ts'

type Part = [label: string, Shown: () => preact.VNode | null]

const OF_PROJECT: Part[] = [
  ['Saving and sharing', SavingAndSharing],
  [FILES_HERE, FilesHere],
  ['Never saved', NeverSaved],
  [RUNS, Actions],
  ['Name and place', NameAndPlace],
]
const OF_VELLORAN: Part[] = [
  ['You', You],
  ['Look', LookSettings],
  ...(mayHaveKeys ? [['Pictures of the screen', ScreenKeySettings] satisfies Part] : []),
  ['Downloads', Downloads],
  ['AI agents', Agents],
  [UPDATES, Updates],
]

/** This project's settings, then Velloran's. */
export function Settings() {
  const { answer: runs } = useAnswer(hasRuns, [project.value])
  // The actions are left out until hasRuns has said yes, but stay if settingsPart already names
  // them, so that whoever was sent there does not land elsewhere.
  const ofProject = OF_PROJECT.filter(([name]) => name !== RUNS || runs || settingsPart.value === RUNS)
  const parts = [...(project.value ? ofProject : []), ...OF_VELLORAN]
  // A label that is not in the list, such as a project's part when no project is open, falls back
  // to the first part. OF_VELLORAN has fixed entries, so there is one.
  const [label, Shown] = parts.find(([name]) => name === settingsPart.value) ?? parts[0]!
  const group = (title: string, some: Part[]) => (
    <>
      <h2>{title}</h2>
      {some.map(([name]) => (
        <button
          type="button"
          key={name}
          aria-current={name === label ? 'page' : undefined}
          ref={button => void (name === label && button?.scrollIntoView({ block: 'nearest', inline: 'nearest' }))}
          onClick={() => (settingsPart.value = name)}
        >
          {name}
        </button>
      ))}
    </>
  )
  return (
    <>
      <Bar>
        <BackButton />
        <h1>Settings</h1>
        <div class="gap" />
      </Bar>
      <main class="set">
        <nav aria-label="Settings">
          {project.value && group(current.value?.name ?? 'This project', ofProject)}
          {group('Velloran', OF_VELLORAN)}
        </nav>
        <div class="scroll" key={label}>
          <Shown />
        </div>
      </main>
    </>
  )
}

/** Most projects have no actions, and most computers run none. */
async function hasRuns(): Promise<boolean> {
  const root = project.peek()
  if (root === undefined) return false
  // The second question is asked only if there are no actions. A computer that still listens for
  // them keeps the part, because the switch to stop that is in it.
  return (await velloran.vaultActions(root)).actions.length > 0 || (await velloran.vaultRunnerHere(root)).here === true
}
