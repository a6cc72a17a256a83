import { velloran } from './bridge.ts'
import { enlargePictures } from './enlarge.ts'
import { hearClicks } from './hear-clicks.ts'
import { hearDrops } from './hear-drops.ts'
import { hearKeys } from './hear-keys.ts'
import { keepFocus } from './keep-focus.ts'
import { hearRightClicks } from './parts/right-click.tsx'
import { hearCaptures, settleLimit } from './state/captures.ts'
import { followProjects } from './state/follow-projects.ts'
import { followLook, followZoom } from './state/look.ts'
import { refreshMe } from './state/me.ts'
import { followMinutes } from './state/minute.ts'
import { openPath } from './state/open-path.ts'
import { enter, isNowhere, openProject, refreshProject } from './state/open-project.ts'
import { readOwnSettings } from './state/own-settings.ts'
import { place, project } from './state/place.ts'
import { projects, refreshProjects } from './state/projects.ts'
import { settleScreenKeys } from './state/screen-keys.ts'
import { hearScreen } from './state/screen-picture.ts'
import { followProgress } from './state/sending-progress.ts'
import { refreshAccount, secondProof } from './state/sign-in.ts'
import { hearVersions } from './state/updates.ts'
import { nameWindow } from './window-title.ts'

/** Draws what was last seen at once, and asks for what is so now. */
export async function start(): Promise<void> {
  void readOwnSettings().then(() => Promise.all([followZoom(), settleScreenKeys(), settleLimit()]))
  followLook()
  hearKeys()
  hearClicks()
  hearDrops()
  hearRightClicks()
  enlargePictures()
  keepFocus()
  nameWindow()
  followProjects()
  followMinutes()
  hearVelloran()
  if (project.peek()) refreshProject()
  else if (projects.peek()) enter()
  void refreshMe()
  void refreshAccount()
  await refreshProjects().catch(() => {})
  if (!place.peek() || isNowhere()) enter()
}

function hearVelloran(): void {
  followProgress()
  hearScreen()
  hearCaptures()
  hearVersions()
  velloran.onShareAuthTwoFactorNeeded(asked => (secondProof.value = asked))
  velloran.onDeepLinkProject(({ path }) => openProject(path))
  // Questions of other programs that only a later page can show.
  velloran.onUiAsk(({ id }) =>
    velloran.uiDone(id, { shown: false, error: 'this window does not know how to show that' }),
  )
  const take = async () => {
    const opened = await velloran.takeOpenPath()
    if (opened) void openPath(opened)
  }
  velloran.onOpenPathReady(take)
  void take()
}
