import { velloran } from './bridge.ts'
import { followMinutes } from './dates.ts'
import { hearDoubleClicks } from './double-clicks.ts'
import { keepFocus } from './focus.ts'
import { hearKeys } from './keys.ts'
import { enlargePictures } from './parts/compare/pictures.tsx'
import { hearRightClicks } from './parts/right-click.tsx'
import { insideOf } from './paths.ts'
import { listed, refreshMe } from './people-names.ts'
import { addFolder, hearDrops } from './state/add-project.ts'
import { followProgress } from './state/get-and-send.ts'
import { tell } from './state/just-done.ts'
import { followLook, followZoom } from './state/look.ts'
import { showInFolder } from './state/open-in-program.ts'
import { enter, followProjects, isNowhere, openProject, refreshProject } from './state/open-project.ts'
import { readOwnSettings } from './state/own-settings.ts'
import { go, place, project } from './state/place.ts'
import { projects, refreshProjects } from './state/projects.ts'
import { settleScreenKeys } from './state/screen-keys.ts'
import { hearScreen, settleLimit } from './state/screen-picture.ts'
import { refreshAccount, secondProof } from './state/sign-in.ts'
import { hearVersions } from './state/updates.ts'
import { nameWindow } from './window-title.ts'

/** Draws what was last seen at once, and asks for what is so now. */
export async function start(): Promise<void> {
  void readOwnSettings().then(() => Promise.all([followZoom(), settleScreenKeys(), settleLimit()]))
  followLook()
  hearKeys()
  hearDoubleClicks()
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
  setTimeout(tellConnected, CONNECTED_MS)
}

/** Velloran connects them a moment after its window is there. */
const CONNECTED_MS = 5000

/** Which AI agents this start has let use Velloran, unasked. It is told once, to whoever asks first. */
async function tellConnected(): Promise<void> {
  const { connectedNow } = await velloran.mcpClients()
  if (connectedNow.length > 0)
    tell(`${listed(connectedNow)} can use Velloran from now on. “AI agents” in the settings can end that.`)
}

function hearVelloran(): void {
  followProgress()
  hearScreen()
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

/** Shows what was opened with Velloran from outside: a file or folder of a project, or a folder that may become one. */
async function openPath({ path, isDir }: { path: string; isDir: boolean }): Promise<void> {
  const owner = projects.peek()?.projects.find(one => insideOf(one.path, path) !== undefined)
  if (owner) {
    openProject(owner.path)
    const inside = insideOf(owner.path, path)!
    if (inside !== '') go(isDir ? 'files' : 'changes', isDir ? { folder: inside } : { file: inside })
  } else if (isDir) {
    await addFolder([path])
  } else {
    showInFolder(path)
  }
}
