import { ClashStage } from '../parts/clash-stage.tsx'
import { FileStage } from '../parts/file-stage.tsx'
import { NowList } from '../parts/now-list.tsx'
import { Overview } from '../parts/overview.tsx'
import { SaveList } from '../parts/save-list.tsx'
import { TalkPanel } from '../parts/talk-panel.tsx'
import { TimeLine } from '../parts/time-line.tsx'
import { clashes } from '../state/changes.ts'
import { file } from '../state/place.ts'
import { isTalkOpen } from '../state/talk.ts'
import { shown } from '../state/time.ts'

/** A line of time that ends in Now: on the left what changed where one stands, on the stage the chosen file. */
export function Changes() {
  const path = file.value
  const clash = shown.value ? undefined : clashes.value.find(one => one.path === path)
  return (
    <>
      <main class={path === undefined ? 'work' : 'work deep'}>
        {shown.value ? <SaveList save={shown.value} /> : <NowList />}
        {path === undefined && <Overview />}
        {path !== undefined && (clash ? <ClashStage key={path} clash={clash} /> : <FileStage path={path} />)}
        {isTalkOpen.value && <TalkPanel path={path} />}
      </main>
      {!clash && <TimeLine />}
    </>
  )
}
