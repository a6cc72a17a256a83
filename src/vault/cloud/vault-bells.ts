import type { DoorbellOptions } from './bell-connection.ts'
import { vaultHttpsBase } from './origins.ts'
import { boardJwt, forgetBoardJwt, forgetVaultJwt, vaultJwt } from './vault-tokens.ts'

/** Where the vault tells news, and what opens that. */
export type VaultBell = Pick<DoorbellOptions, 'url' | 'token' | 'forgetToken'>

export function projectBell(repository: string): VaultBell {
  return {
    url: socketAt(`repositories/${repository}/doorbell`),
    token: () => vaultJwt(repository),
    forgetToken: () => forgetVaultJwt(repository),
  }
}

/** That of a team's board. */
export function boardBell(team: string): VaultBell {
  return {
    url: socketAt(`teams/${encodeURIComponent(team)}/board/bell`),
    token: () => boardJwt(team),
    forgetToken: () => forgetBoardJwt(team),
  }
}

function socketAt(route: string): string {
  return `${vaultHttpsBase().replace(/^http/, 'ws')}/v1/${route}`
}
