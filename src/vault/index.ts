// The vault's flat public surface: names only, each from the file that owns it. Built as a program of its own, this
// file is also the engine daemon, which the command-line tool starts.
import { startedAsDaemon } from './engine/engine-daemon.ts'
import { startVault } from './start.ts'

export {
  onPublishProgress,
  onSwitchProgress,
  onTransferLine,
  onTransfers,
  onTreeChanged,
  transfersActive,
} from './engine/buses.ts'
export { kelmBinaryPath } from './engine/find-kelm.ts'
export { fileSystemIgnoresCase } from './engine/folds-case.ts'
export { freeSpacePathFor } from './engine/free-space.ts'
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
export { STALE_TOKEN, staleTokenRetry } from './engine/token-retry.ts'
export { unsavedOf } from './engine/unsaved.ts'
export { vaultRemoteRefusal } from './engine/vault-address.ts'
export { DOT, DOT_KELM, hasDot } from './engine/vault-paths.ts'
export { UNREACHABLE, VAULT_BUSY } from './engine/vault-words.ts'
export { verbIndex } from './engine/verbs.ts'
export { startVault }

if (startedAsDaemon()) startVault()
