/**
 * The vault's side of the store. The cloud opens one `Vault` in its data folder, sends every request below
 * `TRANSFER_PREFIX` to `handleVaultTransfer`, and answers its REST routes from a `VaultRepository`.
 */
export { NO_SAVE } from './saves.ts'
export { TRANSFER_PREFIX } from './vault-asks.ts'
export { openVault } from './vault-repository.ts'
export { handleVaultTransfer } from './vault-transfer.ts'
export type * from './vault-types.ts'
