import { ChangesAndClashes } from '../parts/changes/changes-and-clashes.tsx'
import { SaveList } from '../parts/changes/save-list.tsx'
import { ChosenFile } from '../parts/chosen-file.tsx'
import { Overview } from '../parts/overview.tsx'
import { TalkPanel } from '../parts/talk/talk-panel.tsx'
import { TimeLine } from '../parts/time-line.tsx'
import { openClash } from '../state/clash.ts'
import { file } from '../state/place.ts'
import { isTalkOpen } from '../state/talk.ts'
import { shown } from '../state/time-line.ts'

/** A line of time that ends in Now: on the left what changed where one stands, on the stage the chosen file. */
export function Changes() {
  const path = file.value
  return (
    <>
      <main class={path === undefined ? 'work' : 'work deep'}>
        {shown.value ? <SaveList save={shown.value} /> : <ChangesAndClashes />}
        {path === undefined ? <Overview /> : <ChosenFile path={path} />}
        {isTalkOpen.value && <TalkPanel path={path} />}
      </main>
      {!openClash.value && <TimeLine />}
    </>
  )
}
