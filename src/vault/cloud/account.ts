export type ResolvedAccount = { name: string; image: string | null; verified: boolean; gone?: true }

export type HostingVerdict = { allow: boolean; reason?: string }

/** What the account has and may do, as the hub counts it. */
export type AccountSummary =
  | { ok: false; signedIn: true; error: string }
  | { ok: true; signedIn: false }
  | { ok: true; signedIn: true; wallOnly: true; push: HostingVerdict | null }
  | ({ ok: true; signedIn: true; push: HostingVerdict | null } & Record<string, unknown>)

export function accountSummary(
  _incomingBytes?: number,
  _repository?: string,
  _team?: string,
  _own?: boolean,
): Promise<AccountSummary> {
  throw new Error('not built yet')
}

/** Who the people behind account ids are. */
export function resolveAccounts(_ids: string[]): Promise<Record<string, ResolvedAccount>> {
  throw new Error('not built yet')
}

/** Sets whether anyone with its link may open a project. */
export function setVaultAccess(
  _repository: string,
  _fields: { publicLink?: boolean },
  _options?: { name?: string },
): Promise<{ ok: true } | { ok: false; error: string; code?: string }> {
  throw new Error('not built yet')
}

export type ApiOptions = { method?: string; body?: unknown; token?: string; raw?: boolean }

/** Sends one request of the account page, or of the tool, to the web API. */
export function accountApi(_path: string, _options?: ApiOptions): Promise<unknown> {
  throw new Error('not built yet')
}
