import { asGiven, filled, filledText, flag, numberOrNull, options, project, textOrEmpty, trimmed } from './marks.ts'
import { person, push, request } from './table.ts'

/** What the page can ask about projects in the cloud and the people on them. */
export const publishingChannels = {
  vaultAddFromLink: request('vault:add-from-link', [person, trimmed, asGiven]),
  vaultAnotherCopy: request('vault:another-copy', [person, project, options({ branch: filledText, at: asGiven })]),
  vaultBundleCreate: request('vault:bundle-create', [person, project, asGiven, options({ since: asGiven })]),
  vaultCopyHolds: request('vault:copy-holds', [project]),
  vaultDeleteFromCloud: request('vault:delete-from-cloud', [project]),
  vaultDisconnectCloud: request('vault:disconnect-cloud', [project]),
  vaultDownloadLimit: request('vault:download-limit', []),
  vaultInstallFromVault: request('vault:install-from-vault', [textOrEmpty]),
  vaultMyRung: request('vault:my-rung', [project]),
  vaultOffload: request('vault:offload', [project]),
  vaultPeople: request('vault:people', [project]),
  vaultPreviewLink: request('vault:preview-link', [textOrEmpty]),
  vaultProtect: request('vault:protect', [project, asGiven]),
  vaultPublishHosted: request('vault:publish-hosted', [project, asGiven]),
  vaultRepublishFresh: request('vault:republish-fresh', [project, options({ team: filledText, region: asGiven })]),
  vaultRestoreFromVault: request('vault:restore-from-vault', [project]),
  vaultSaveFolder: request('vault:save-folder', [project, filled(asGiven, '')]),
  vaultSetDownloadLimit: request('vault:set-download-limit', [numberOrNull]),
  vaultSetHome: request('vault:set-home', [project, asGiven]),
  vaultSetVisibility: request('vault:set-visibility', [project, asGiven]),
  vaultShareInfo: request('vault:share-info', [project]),
  vaultTakeDownload: request('vault:take-download', [project, asGiven, filled(options({ yes: flag }), {})]),
  onPublishProgress: push('vault:publish-progress', { armedBy: 'vault:publish-progress-subscribe' }),
}
