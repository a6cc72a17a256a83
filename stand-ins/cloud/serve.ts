import { createHash } from 'node:crypto'
import { once } from 'node:events'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join, resolve } from 'node:path'
import { accountPage } from './account-page.ts'
import { runs } from './actions/run-list.ts'
import { runners } from './actions/runners.ts'
import { endLostRuns } from './actions/runs.ts'
import { secrets } from './actions/secrets.ts'
import { startScheduled } from './actions/triggers.ts'
import { addresses } from './addresses.ts'
import { agents } from './agents.ts'
import { openBells } from './bells.ts'
import { board } from './board.ts'
import { boardWrites } from './board-writes.ts'
import { branches } from './branches.ts'
import { claims } from './claims.ts'
import { cleanups } from './cleanups.ts'
import type { Cloud } from './cloud-context.ts'
import { openCloudState, putSetting, readSetting } from './cloud-state.ts'
import { acceptedPushes, engineAccess, landPush } from './engine-access.ts'
import { ok } from './http/answer.ts'
import { newListener } from './http/listener.ts'
import { open, type Route } from './http/routes.ts'
import { interfaces, interfaceTrust } from './interfaces.ts'
import { ownPublicKey } from './keys.ts'
import { projectPage } from './project-page.ts'
import { saves } from './saves.ts'
import { tokenMinting } from './scoped-tokens.ts'
import { signedFiles } from './served-files.ts'
import { shareLinks } from './share-links.ts'
import { signInPage } from './sign-in-page.ts'
import { tags } from './tags.ts'
import { teamPage } from './team-page.ts'
import { controlRoutes, newControl } from './test-control.ts'
import { defaultSwitches } from './test-rules.ts'
import { openVault } from './vault-repository.ts'
import type { Vault } from './vault-types.ts'

type Running = { origin: string; env: Record<string, string>; close(): Promise<void> }

/** Opens the data folder and serves everything from one listener. Without a port the one of the last time is taken. */
export async function serveCloud(data: string, options: { port?: number; forTests?: boolean }): Promise<Running> {
  const state = openCloudState(data)
  let cloud: Cloud
  let vault: Vault | undefined
  const bells = openBells(() => cloud)
  const control = options.forTests ? newControl() : undefined
  const server = newListener(() => cloud, control ? [...ROUTES, ...controlRoutes(control)] : ROUTES)
  server.on('upgrade', bells.connect)
  cloud = {
    state,
    // Opened when the first project is asked for.
    get vault() {
      return (vault ??= openVault(join(data, 'vault')))
    },
    bells,
    presence: new Map(),
    access: engineAccess(() => cloud),
    switches: defaultSwitches(),
    origin: '',
  }
  if (control) cloud.control = control
  // Copies remember the vault's address: the port stays for as long as the data folder lives.
  const kept = options.port ?? readSetting(state, 'port')
  const isFirst = kept === undefined && !options.forTests
  const listening = await (isFirst ? listenAnew(server, data) : listen(server, Number(kept ?? 0)))
  putSetting(state, 'port', String(listening))
  cloud.origin = `http://127.0.0.1:${listening}`
  // Pushes that were taken before the last end are merged now.
  for (const push of acceptedPushes(state)) landPush(cloud, push)
  const upkeep = setInterval(() => keepActionsGoing(cloud), 1000).unref()
  const close = async () => {
    clearInterval(upkeep)
    bells.close()
    server.close()
    server.closeAllConnections()
    vault?.close()
    state.close()
  }
  const env: Record<string, string> = {
    ...addressesOf(cloud.origin),
    VELLORAN_CLOUD_KEY: ownPublicKey(state),
    ...interfaceTrust(state),
  }
  if (control) env.VELLORAN_CLOUD_CONTROL = `${cloud.origin}/control/${control.key}`
  return { origin: cloud.origin, env, close }
}

/** Starts the actions that are due, and takes runs off machines that are gone. */
function keepActionsGoing(cloud: Cloud): void {
  try {
    startScheduled(cloud)
    endLostRuns(cloud)
  } catch (error) {
    // It is tried again in a second.
    console.error(error)
  }
}

/** A folder has its own port, if that is free: a cloud that begins anew in it is found by the copies of the last one. */
async function listenAnew(server: Server, data: string): Promise<number> {
  const own = 20_000 + (createHash('sha256').update(resolve(data)).digest().readUInt16BE() % 10_000)
  return listen(server, own).catch(() => listen(server, 0))
}

async function listen(server: Server, port: number): Promise<number> {
  server.listen(port, '127.0.0.1')
  try {
    await once(server, 'listening')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    throw new Error(
      `port ${port}, where this cloud's copies look for it, is taken by another program, which has to end first`,
    )
  }
  return (server.address() as AddressInfo).port
}

/** The variables that point a process at a cloud. */
function addressesOf(origin: string): Record<string, string> {
  return {
    VELLORAN_AUTH_ORIGIN: origin,
    VELLORAN_API_ORIGIN: origin,
    VELLORAN_LINK_ORIGIN: origin,
    VELLORAN_SHARE_ORIGIN: origin,
    VELLORAN_HUB_ORIGIN: origin,
    VELLORAN_VAULT_URL: origin.replace('http:', 'velloran:'),
    VELLORAN_UI_MANIFEST: `${origin}/ui/latest.json`,
    VORNIDE_API_BASE: origin,
  }
}

/** Every route, one list for each subject. */
const ROUTES: Route[] = [
  // Any answer tells that the vault can be reached.
  open('vault', 'HEAD', '/', () => ({ status: 204 })),
  // The least version that may sync: none, unless a test names one.
  open('site', 'GET', '/api/client/floor', cloud => ok({ ...cloud.switches.clientFloor })),
  ...interfaces,
  ...signInPage,
  ...accountPage,
  ...teamPage,
  ...projectPage,
  ...addresses,
  ...tokenMinting,
  ...branches,
  ...saves,
  ...signedFiles,
  ...cleanups,
  ...tags,
  ...claims,
  ...agents,
  ...board,
  ...boardWrites,
  ...shareLinks,
  ...runs,
  ...runners,
  ...secrets,
]
