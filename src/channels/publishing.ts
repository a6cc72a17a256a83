import type { TakeRequest } from '../vault/copy/moves/take-download.ts'
import type { ProtectionChange } from '../vault/projects/access.ts'
import {
  asGiven,
  filled,
  filledText,
  flag,
  flagIfGiven,
  list,
  type Mark,
  numberIfNumber,
  oneOf,
  options,
  project,
  record,
  recordIfGiven,
  textIfGiven,
  textIfText,
  textOrEmpty,
  texts,
  textsIfList,
  trimmed,
} from './marks.ts'
import { asks, changes, looks, person, push } from './table.ts'

/** Where a project is to be hosted, and who opens it; a text alone is the name of a team. */
const place = (sent: unknown): { team?: string; publicLink?: boolean; region?: string } =>
  recordIfGiven(sent)
    ? options({ team: textIfGiven, publicLink: flagIfGiven, region: textIfText })(sent)
    : options({ team: textIfGiven })({ team: sent })

/** The files and folders to keep of a shared project; a path that would lead out of it is left out. */
const kept: Mark<{ path: string; dir: boolean }[] | undefined> = sent => {
  const entries = list(sent).map(entry => {
    const { path, dir } = record(entry)
    return { path: textOrEmpty(path).replaceAll('\\', '/').replace(/^\/+/, ''), dir: dir === true }
  })
  const safe = entries.filter(({ path }) => path !== '' && !path.split('/').some(part => part === '.' || part === '..'))
  return safe.length > 0 ? safe : undefined
}

/** Who may open a project besides its team: these, everybody again, or nothing said, which only reads it. */
const protection: Mark<ProtectionChange | undefined> = sent =>
  sent === 'off' ? sent : recordIfGiven(sent) && options({ people: textsIfList, badges: textsIfList })(sent)

const download: Mark<TakeRequest> = sent => {
  const { kind, paths, revision } = record(sent)
  if (kind === 'folders' || kind === 'files') return { kind, paths: texts(paths) }
  return kind === 'save' ? { kind, revision: textOrEmpty(revision) } : { kind: 'latest' }
}

/** The name of a file without its ending, for every platform. */
const fileName: Mark<string> = sent =>
  String(sent ?? 'project')
    .replace(/[<>:"/\\|?*\u0000-\u001f]+/g, '-')
    .replace(/^\.+/, '')
    .trim() || 'project'
const saveNumber: Mark<number | undefined> = sent =>
  typeof sent === 'number' && Number.isInteger(sent) && sent >= 1 ? sent : undefined

/** What the page can ask about projects in the cloud and the people on them. */
export const publishingChannels = {
  vaultAddFromLink: changes('vault:add-from-link', [person, trimmed, kept]),
  vaultAnotherCopy: changes('vault:another-copy', [person, project, options({ branch: filledText, at: filledText })]),
  vaultBundleCreate: changes('vault:bundle-create', [person, project, fileName, options({ since: saveNumber })]),
  vaultCopyHolds: looks('vault:copy-holds', [project]),
  vaultDeleteFromCloud: changes('vault:delete-from-cloud', [project]),
  vaultDisconnectCloud: changes('vault:disconnect-cloud', [project]),
  vaultDownloadLimit: looks('vault:download-limit', []),
  vaultInstallFromVault: changes('vault:install-from-vault', [textOrEmpty]),
  vaultInviteHere: asks('vault:invite-here', [project, trimmed]),
  vaultMyRung: looks('vault:my-rung', [project]),
  vaultOffload: changes('vault:offload', [project]),
  vaultPeople: looks('vault:people', [project]),
  vaultPreviewLink: looks('vault:preview-link', [textOrEmpty]),
  vaultProtect: asks('vault:protect', [project, protection]),
  vaultPublishHosted: asks('vault:publish-hosted', [project, place]),
  vaultRepublishFresh: asks('vault:republish-fresh', [project, options({ team: filledText, region: textIfText })]),
  vaultRestoreFromVault: changes('vault:restore-from-vault', [project]),
  vaultSaveFolder: changes('vault:save-folder', [project, filled(textIfText, '')]),
  vaultSetDownloadLimit: changes('vault:set-download-limit', [numberIfNumber]),
  vaultSetHome: asks('vault:set-home', [project, asGiven]),
  vaultSetVisibility: asks('vault:set-visibility', [project, oneOf(['public', 'private'], undefined)]),
  vaultShareInfo: looks('vault:share-info', [project]),
  vaultTakeDownload: changes('vault:take-download', [project, download, filled(options({ yes: flag }), {})]),
  onPublishProgress: push('vault:publish-progress', { armedBy: 'vault:publish-progress-subscribe' }),
}
