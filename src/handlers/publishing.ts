import { basename, dirname, join, resolve } from 'node:path'
import { isMailAddress } from '../base/mail-address.ts'
import { plainLine } from '../base/plain-text.ts'
import { type Refused, refused } from '../base/refused.ts'
import type { publishingChannels } from '../channels/publishing.ts'
import type { Deed, HandlersOf } from '../channels/table.ts'
import { askLocalCloud, localAddresses } from '../install/local-cloud-address.ts'
import { currentShareCredential } from '../vault/cloud/credential.ts'
import { authOrigin } from '../vault/cloud/origins.ts'
import { pathKinds } from '../vault/copy/files/file-hashes.ts'
import { isHistoryDamaged } from '../vault/engine/copy-status.ts'
import { hasDot } from '../vault/engine/vault-paths.ts'
import { tellingLeftOut } from '../vault/history/not-on-this-disk.ts'
import {
  addFromLink,
  bundleCreate,
  copyHolds,
  deleteFromVault,
  disconnectFromCloud,
  downloadLimitGet,
  downloadLimitSet,
  getShareInfo,
  installFromVault,
  isRegion,
  myRung,
  onPublishProgress,
  previewLink,
  projectPeople,
  projectProtect,
  publishToHosted,
  repoIdOf,
  republishFresh,
  restoreFromVault,
  runnerTeamShown,
  saveFolder,
  setHome,
  setVisibility,
  takeDownload,
  uninstallLocal,
} from '../vault/index.ts'
import { cleanIntent } from '../vault/publishing/team-and-region.ts'
import { CANCELED, caught, unasked, withState } from './wrap-handlers.ts'

/** So soon the page shows what it knows of somebody's access, whatever the cloud does. */
const RUNG_MS = 4000

export const publishingHandlers = {
  vaultPublishHosted: (project, place) =>
    currentShareCredential() === ''
      ? unasked(() => ({ ...refused('Sign in to publish a link that works anywhere.'), needsSignIn: true }))
      : lettingIn(project, place, () => publishToHosted(project, inRegion(place))),
  vaultRepublishFresh: (project, place) => lettingIn(project, place, () => republishFresh(project, inRegion(place))),
  vaultSetVisibility: (project, visibility) =>
    lettingIn(project, { publicLink: visibility === 'public' }, () =>
      visibility ? setVisibility(project, visibility) : refused('private or public'),
    ),
  // It holds for the next publish, which whoever is let in by it sees.
  vaultSetHome: (project, home) =>
    lettingIn(project, cleanIntent(home) ?? {}, () => withState('set', setHome)(project, home)),
  vaultProtect: async (project, change) => {
    const act = () => projectProtect(project, change)
    const now = change && (await projectProtect(project))
    // Whoever closes main takes nothing from it.
    if (!change || (now?.ok && !now.protected && change !== 'off')) return unasked(act)
    const whom = change === 'off' ? 'everybody on it' : plainLine([change.people, change.badges].flat().join(', '))
    const text = `Let ${whom || 'nobody else'} change the main branch of ${plainLine(basename(project))}?`
    return { question: { text, detail: `It is protected now. ${UNLESS_ASKED}`, yes: 'Let them' }, act }
  },
  vaultPeople: projectPeople,
  vaultInviteHere: inviteHere,
  vaultMyRung: caught(project => myRung(project, { timeoutMs: RUNG_MS })),
  vaultShareInfo: getShareInfo,
  vaultDisconnectCloud: disconnectFromCloud,
  vaultDeleteFromCloud: deleteFromVault,
  vaultRestoreFromVault: restoreFromVault,
  vaultOffload: project => uninstallLocal(project),
  vaultInstallFromVault: withState('installed', name => installFromVault(name), { cloud: 'cached' }),
  vaultAnotherCopy: async (person, project, { branch, at }) => {
    const address = getShareInfo(project)?.url
    const name = address && new URL(address).pathname.split('/').findLast(Boolean)
    if (!name) return refused('this project has no cloud address yet')
    // What was lost, its folder or the history in it, makes way for the new copy.
    const isLost = !hasDot(project) || (await isHistoryDamaged(project))
    const insteadOf = isLost ? resolve(project) : undefined
    const choice = insteadOf
      ? { title: 'Where should the new copy live?', start: dirname(insteadOf), button: 'Get it here' }
      : { title: 'Where should the other copy live?', button: 'Make the copy here' }
    const [parent] = await person.choose({ what: 'folder', make: true, ...choice }, 'caller-focused')
    if (!parent) return CANCELED
    return installFromVault(name, parent, { further: true, insteadOf, ...(branch ? { branch } : { at }) })
  },
  vaultAddFromLink: async (person, link, keep) => {
    if (/^https?:\/\//i.test(link)) return addFromLink(link, '', { keep })
    const choice = { title: 'Where should this shared folder live?', button: 'Receive here' }
    const [parent] = await person.choose({ what: 'folder', ...choice }, 'focused')
    return parent ? addFromLink(link, parent, { keep }) : CANCELED
  },
  vaultPreviewLink: previewLink,
  vaultTakeDownload: (project, what, { yes }) => tellingLeftOut(project, () => takeDownload(project, what, yes)),
  vaultCopyHolds: copyHolds,
  vaultSaveFolder: async (project, folder = '') => {
    const found = await saveFolder(project, folder)
    const away = found.entries.filter(({ here }) => !here).map(({ rel }) => rel)
    // The cloud knows nothing of what a save that is not sent yet has moved or deleted.
    const held = away.length > 0 ? await pathKinds(project, away) : null
    return { ...found, entries: found.entries.filter(({ here, rel }) => here || !held || held.has(rel)) }
  },
  vaultDownloadLimit: downloadLimitGet,
  vaultSetDownloadLimit: limit => downloadLimitSet(limit ?? null),
  vaultBundleCreate: async (person, project, name, options) => {
    const title = 'Export the project as a file: choose a folder'
    const [folder] = await person.choose({ what: 'folder', make: true, title }, 'caller')
    return folder
      ? bundleCreate(project, { out: join(folder, `${name}.bundle`), ...options })
      : { ...refused('no folder chosen'), canceled: true }
  },
  onPublishProgress,
} satisfies HandlersOf<typeof publishingChannels>

const UNLESS_ASKED = 'If you did not just ask for this, choose Cancel.'

/** Opens a project to a team that the page names, or to everybody who has its link. */
async function lettingIn<Done>(
  project: string,
  { team, publicLink }: { team?: string | undefined; publicLink?: boolean | undefined },
  act: () => Done,
): Promise<Deed<Done>> {
  const whom = [
    ...(team ? [`the team ${await runnerTeamShown(team)}`] : []),
    ...(publicLink ? ['everybody who has its link'] : []),
  ]
  if (whom.length === 0) return unasked(act)
  const text = `Let ${whom.join(' and ')} look into ${plainLine(basename(project))}?`
  const detail = `They see all its files, at earlier versions, too. ${UNLESS_ASKED}`
  return { question: { text, detail, yes: 'Let them look' }, act }
}

/** A region that there is none of is left out, and the usual one counts. */
function inRegion<Place extends { region?: string }>({ region, ...place }: Place) {
  return isRegion(region) ? { ...place, region } : place
}

/**
 * Lets somebody into the cloud that runs on this computer, and answers the lines by which they get there. These hold a key of
 * theirs, so the person is asked first: a script in the page could want one for itself.
 */
function inviteHere(project: string, email: string) {
  const id = repoIdOf(project)
  if (!id || localAddresses().VELLORAN_AUTH_ORIGIN !== authOrigin()) {
    return unasked(() => ({ ...refused("this project's cloud is not this computer's own"), code: 'not_here' }))
  }
  // It is nothing to ask the person about.
  if (!isMailAddress(email)) return unasked(() => refused('that is no e-mail address'))
  const detail =
    'You get a few lines to send them, with a key in them. Whoever has these can open and change all projects of your team while this computer is on: everything that you send, not this one alone.'
  return {
    question: { text: `Let ${plainLine(email)} in?`, detail, yes: 'Let them in' },
    act: async (): Promise<{ ok: true; lines: string } | Refused> => {
      try {
        return { ok: true, lines: await askLocalCloud('invite', '--team', '--', id, email) }
      } catch (error) {
        return refused((error as { stderr?: string }).stderr?.trim() || (error as Error).message)
      }
    },
    no: () => CANCELED,
  }
}
