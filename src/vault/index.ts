// The vault's flat public surface: names only, each from the file that owns it.
export {
  onPublishProgress,
  onSwitchProgress,
  onTransferLine,
  onTransfers,
  onTreeChanged,
  transfersActive,
} from './engine/buses.ts'
export {
  detailSaid,
  OLDER_COPY_STEP,
  OLDER_COPY_WORDS,
  OLDER_FORMAT_WORDS,
  OLDER_LIST_WORDS,
  olderFormatIn,
} from './engine/older-saves.ts'
export { OlderSaveError } from './engine/read-context.ts'
export { stopVault } from './engine/stopping.ts'
export { unsavedOf } from './engine/unsaved.ts'
export { DOT, hasDot } from './engine/vault-paths.ts'
export { UNREACHABLE, VAULT_BUSY } from './engine/vault-words.ts'
export { verbIndex } from './engine/verbs.ts'
export { startVault } from './start.ts'
