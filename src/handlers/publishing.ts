import { join } from 'node:path'
import { isMailAddress } from '../base/mail-address.ts'
import { plainLine } from '../base/plain-text.ts'
import { type Refused, refused } from '../base/refused.ts'
import type { publishingChannels } from '../channels/publishing.ts'
import type { HandlersOf } from '../channels/table.ts'
import { askLocalCloud, localAddresses } from '../install/local-cloud-address.ts'
import { currentShareCredential } from '../vault/cloud/credential.ts'
import { authOrigin } from '../vault/cloud/origins.ts'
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
  saveFolder,
  setHome,
  setVisibility,
  takeDownload,
  uninstallLocal,
} from '../vault/index.ts'
import { CANCELED, caught, unasked, withState } from './wrap-handlers.ts'

/** So soon the page shows what it knows of somebody's access, whatever the cloud does. */
const RUNG_MS = 4000

export const publishingHandlers = {
  vaultPublishHosted: (project, place) =>
    currentShareCredential() === ''
      ? { ...refused('Sign in to publish a link that works anywhere.'), needsSignIn: true }
      : publishToHosted(project, inRegion(place)),
  vaultRepublishFresh: (project, place) => republishFresh(project, inRegion(place)),
  vaultSetVisibility: (project, visibility) =>
    visibility ? setVisibility(project, visibility) : refused('private or public'),
  vaultSetHome: withState('set', setHome),
  vaultProtect: projectProtect,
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
    const choice = { title: 'Where should the other copy live?', button: 'Make the copy here' }
    const [parent] = await person.choose({ what: 'folder', make: true, ...choice }, 'caller-focused')
    return parent ? installFromVault(name, parent, { further: true, ...(branch ? { branch } : { at }) }) : CANCELED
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
  vaultSaveFolder: (project, folder = '') => saveFolder(project, folder),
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
    'You get a few lines to send them, with a key in them. Whoever has these can read and write all projects of your team, while this computer is on.'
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
