import { inOrder } from '../app/boot-steps.ts'
import { ownWords } from '../app/start-program.ts'
import { senderRefusal } from '../guards/web-guard.ts'
import { identity } from '../install/install-identity.ts'
import { startThumbSweeps } from '../media/pictures/thumb-cache.ts'
import { serveMediaTo } from '../media/streaming/media-server.ts'
import { startVault } from '../vault/start.ts'
import { hearOpenedAddresses } from '../windows/outside-calls.ts'
import { hearQuestions } from '../windows/relayed-questions.ts'
import type { Opened } from './open-once.ts'
import { registerChannels } from './page-handlers.ts'
import { endInOrder } from './quit.ts'
import { newRun, type Run } from './run.ts'
import { whenReady } from './when-ready.ts'

export { takeSecondStart } from '../windows/outside-calls.ts'

/** Velloran starts: first what must stand before any page, then, in `whenReady`, the window and all that runs beside it. */
export async function start(opened: Opened): Promise<void> {
  const run = newRun(opened)
  inOrder(run, [
    ['way to the end', endInOrder],
    ['channels guarded', guardChannels],
    ['links claimed', claimLinks],
    ['vault started', startVault],
    ['media ready', serveMedia],
    ['channels registered', registerChannels],
    ['questions heard', ({ desktop }) => hearQuestions(desktop)],
  ])
  await run.desktop.ready
  whenReady(run)
}

function guardChannels({ desktop, page }: Run): void {
  desktop.channels.guard(senderRefusal(page.origin))
}

function serveMedia({ page, desktop }: Run): void {
  serveMediaTo((page.folder && desktop.facts.appOrigin) || page.origin)
  startThumbSweeps()
}

function claimLinks({ desktop }: Run): void {
  desktop.claimScheme(identity().protocol, ownWords(desktop.facts))
  hearOpenedAddresses(desktop)
}
