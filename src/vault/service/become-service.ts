import { homedir } from 'node:os'
import { vaultHost } from '../../install/vault-host.ts'
import { setActionsConsent } from '../actions/ask-before-action.ts'
import { hooksInstall, isCalledWith } from '../agents/hooks.ts'
import { hooksState, saveHooksState } from '../agents/hooks-switch.ts'
import { hookAskCount, hookRing } from '../agents/news-feed.ts'
import { hookAnswer } from '../agents/told-to-agents.ts'
import { joinServicePushing } from '../copy/transfer/accepted-push.ts'
import { keepPieceIndex } from '../downloads/piece-index.ts'
import { onMovedByService } from '../engine/copy-memos.ts'
import { projectLinks } from '../projects/project-links.ts'
import { setServiceIdentity } from '../projects/push-records.ts'
import { becomeServiceProcess } from '../service-calls/service-process.ts'
import { serviceClaim } from '../team/claims.ts'
import { holdBoardBell, myTeamIds, releaseBoardBell } from './board-bells.ts'
import { serviceProjects } from './heard-projects.ts'
import { runService, type ServiceHandle } from './run-service.ts'
import { engineStamp } from './service-age.ts'
import { openServiceBell } from './service-bell.ts'
import type { ServiceHost } from './service-host.ts'
import { resumePushes, servicePush, servicePushing, wasAskedToPush } from './service-push.ts'

const TEAMS_HOLDER = 'service:teams'

/** What only the command-line tool can tell the service. */
type ServiceOptions = Pick<ServiceHost, 'run' | 'engine' | 'startedWith' | 'identity' | 'identityWords'>

/** Makes this process the background service of this person's data folder. Throws when one runs, or is starting. */
export async function serviceRun(say: (line: string) => void, options: ServiceOptions = {}): Promise<ServiceHandle> {
  becomeServiceProcess()
  setServiceIdentity(options.identity)
  joinServicePushing(servicePushing)
  // What the application's page saved, and its person would not have sent, goes nowhere by itself either.
  setActionsConsent(async (_, root) => wasAskedToPush(root))
  const service = await runService({ ...vaultSide(), ...options, say })
  resumePushes()
  return service
}

function vaultSide(): Omit<ServiceHost, 'say'> {
  return {
    dataDir: () => vaultHost().userDataDir(),
    projects: serviceProjects,
    openBell: openServiceBell,
    teamBoards: myTeamIds,
    holdTeam: (team, onNews) => holdBoardBell(team, TEAMS_HOLDER, onNews),
    releaseTeam: team => releaseBoardBell(team, TEAMS_HOLDER),
    push: servicePush,
    stamp: engineStamp,
    moved: keepPieceIndex,
    onMoved: onMovedByService,
    ...serviceHooks(process.argv[1] ?? null),
    claim: serviceClaim,
    async subprojectsOf(copy) {
      const listed = await projectLinks(copy)
      return listed.ok ? listed.links.map(({ path, project }) => ({ path, project })) : null
    },
  }
}

/** What the background service needs to answer agents' hooks. `cliScript` is the tool's script that runs it. */
export function serviceHooks(cliScript: string | null) {
  return {
    hookAsks: hookAskCount,
    port: () => hooksState().port,
    onPort: (port: number) => followPort(port, cliScript),
    hookKey: () => hooksState().key,
    hook: hookAnswer,
    rang: hookRing,
    presenceOn: () => !hooksState().off,
  }
}

/** Hooks that call this service must find it at its new port; those of another data folder's service are not ours. */
function followPort(port: number, cliScript: string | null): void {
  const state = { ...hooksState(), port }
  saveHooksState(state)
  if (!state.off && isCalledWith(homedir(), state.key)) hooksInstall(cliScript, { port })
}
