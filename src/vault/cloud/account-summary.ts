import { isId } from '../../base/ids.ts'
import { asFields, fieldsOf, words } from '../../base/json-of.ts'
import { askCloud, textOfAnswer } from './ask-cloud.ts'
import { signedHeaders } from './client-identity.ts'
import { keptOrigins } from './origins.ts'
import { vaultJwt } from './vault-tokens.ts'

/** Whether the account may push more. */
type HostingVerdict = { allow: boolean; reason?: string }

/** What the account has and may do, as the hub counts it. */
type AccountSummary =
  | { ok: false; signedIn: true; error: string }
  | { ok: true; signedIn: false }
  | { ok: true; signedIn: true; wallOnly: true; push: HostingVerdict | null }
  | AccountUsage

type AccountUsage = {
  ok: true
  signedIn: true
  wallOnly?: undefined
  subscribed: boolean
  usedBytes: number
  limitBytes: number
  repositories: number
  limitRepositories: number | null
  tier: string
  next: unknown
  limitTransferBytes: number | null
  push: HostingVerdict | null
  pricing: Pricing | null
  team: { id: string; name: string | null; payer: boolean; payerName: string | null } | null
  billed: BilledMonth[] | null
  linksBytes: number | null
  month: CurrentMonth | null
  projects: ProjectUsage[]
  projectsTruncated: boolean
}

type Pricing = {
  basePriceCents: number
  blockPriceCents: number
  blockBytes: number
  storageIncludedBytes: number
  transferIncludedBytes: number
  savesAMonth: number | null
  savesABlock: number | null
  dealName: string | null
}

type BilledMonth = {
  month: unknown
  storageBlocks: number | null
  transferBlocks: number | null
  saveBlocks: number | null
  blocks: number | null
  amountCents: number | null
  status: string
}

type CurrentMonth = {
  month: unknown
  storedMaxBytes: number
  transferBytes: number
  transferIncludedBytes: number
  storageBlocks: number
  transferBlocks: number
  blockPriceCents: number
  saves: number | null
  savesAMonth: number | null
  savesABlock: number | null
  billableBlocks: number | null
}

type ProjectUsage = {
  id: unknown
  name: unknown
  deleted: boolean
  storedBytes: number
  bytesIn: number
  bytesOut: number
  saves: number | null
  aiSaves: number | null
}

const PRICE_CENTS = 599

/** Asks the hub what the account uses, and whether it may push `incomingBytes` more to a repository or team. */
export async function accountSummary(
  incomingBytes?: number,
  repository?: string,
  team?: string,
  own?: boolean,
): Promise<AccountSummary> {
  const token = await vaultJwt()
  if (token === null) return { ok: true, signedIn: false }
  try {
    const query = usageQuery(incomingBytes, repository, team, own)
    const address = `${keptOrigins().hub}/usage/mine${query.size === 0 ? '' : `?${query}`}`
    const answer = await askCloud(address, { headers: signedHeaders(token) })
    const text = await textOfAnswer(answer)
    if (answer.status === 409) {
      const said = words(fieldsOf(text).error)
      return { ok: false, signedIn: true, error: said ? `${said} (--team)` : 'name the team (--team)' }
    }
    if (!answer.ok) return { ok: false, signedIn: true, error: `usage endpoint answered ${answer.status}` }
    const usage = asFields(JSON.parse(text))
    if (usage.wall_only) return { ok: true, signedIn: true, wallOnly: true, push: verdictIn(usage.push) }
    return usageIn(usage)
  } catch (error) {
    return { ok: false, signedIn: true, error: (error as Error).message }
  }
}

function usageQuery(incoming?: number, repository?: string, team?: string, own?: boolean): URLSearchParams {
  const query = new URLSearchParams()
  if (incoming !== undefined && Number.isFinite(incoming) && incoming >= 0) {
    query.set('incoming', String(Math.floor(incoming)))
  }
  if (isId(repository)) query.set('repository', repository)
  if (team && /^[\w-]{1,128}$/.test(team)) {
    query.set('team', team)
    if (own) query.set('own', '1')
  }
  return query
}

function usageIn(usage: Record<string, unknown>): AccountUsage {
  const subscribed = Boolean(usage.subscribed)
  const team = asFields(usage.team)
  const links = asFields(usage.links)
  return {
    ok: true,
    signedIn: true,
    subscribed,
    usedBytes: number(usage.bytes_logical, 0),
    limitBytes: number(usage.limit_bytes, 0),
    repositories: number(usage.repository_count, 0),
    limitRepositories: number(usage.limit_repositories, null),
    tier: words(usage.tier) ?? (subscribed ? 'paid' : 'free'),
    next: usage.next ?? null,
    limitTransferBytes: number(usage.limit_transfer_bytes, null),
    push: verdictIn(usage.push),
    pricing: pricingIn(usage.plan ?? usage.pricing),
    team: team.id
      ? {
          id: String(team.id),
          name: words(team.name) ?? null,
          payer: team.payer === true,
          payerName: words(team.payerName) ?? words(team.payer_name) ?? null,
        }
      : null,
    billed: Array.isArray(usage.billed) ? usage.billed.map(month => billedIn(asFields(month))) : null,
    linksBytes: usage.links ? number(links.bytes_in, 0) + number(links.bytes_out, 0) : null,
    month: usage.month ? monthIn(asFields(usage.month)) : null,
    projects: Array.isArray(usage.projects) ? usage.projects.map(project => projectIn(asFields(project))) : [],
    projectsTruncated: Boolean(usage.projects_truncated),
  }
}

function verdictIn(value: unknown): HostingVerdict | null {
  return typeof value === 'object' ? (value as HostingVerdict | null) : null
}

function pricingIn(value: unknown): Pricing | null {
  if (!value) return null
  const plan = asFields(value)
  return {
    basePriceCents: number(plan.base_price_cents, PRICE_CENTS),
    blockPriceCents: number(plan.block_price_cents, PRICE_CENTS),
    blockBytes: number(plan.block_bytes, 0),
    storageIncludedBytes: number(plan.storage_included_bytes, 0),
    transferIncludedBytes: number(plan.transfer_included_bytes, 0),
    savesAMonth: number(plan.saves_a_month, null),
    savesABlock: number(plan.saves_a_block, null),
    dealName: words(words(plan.deal_name)?.trim()) ?? null,
  }
}

/** A month without an amount is not billed yet: its counts say nothing. */
function billedIn(month: Record<string, unknown>): BilledMonth {
  const status = words(month.status) ?? ''
  const amountCents = number(month.amount_cents, null)
  if (amountCents === null) {
    const unknown = { storageBlocks: null, transferBlocks: null, saveBlocks: null, blocks: null }
    return { month: month.month, ...unknown, amountCents, status }
  }
  const storageBlocks = number(month.storage_blocks, 0)
  const transferBlocks = number(month.transfer_blocks, 0)
  const saveBlocks = number(month.save_blocks, 0)
  const blocks = number(month.billable_blocks, storageBlocks + transferBlocks + saveBlocks)
  return { month: month.month, storageBlocks, transferBlocks, saveBlocks, blocks, amountCents, status }
}

function monthIn(month: Record<string, unknown>): CurrentMonth {
  return {
    month: month.month,
    storedMaxBytes: number(month.stored_max_bytes, 0),
    transferBytes: number(month.transfer_bytes, 0),
    transferIncludedBytes: number(month.transfer_included_bytes, 0),
    storageBlocks: number(month.storage_blocks, 0),
    transferBlocks: number(month.transfer_blocks, 0),
    blockPriceCents: number(month.block_price_cents, PRICE_CENTS),
    saves: number(month.saves, null),
    savesAMonth: number(month.saves_a_month, null),
    savesABlock: number(month.saves_a_block, null),
    billableBlocks: number(month.billable_blocks, null),
  }
}

function projectIn(project: Record<string, unknown>): ProjectUsage {
  return {
    id: project.id,
    name: project.name,
    deleted: Boolean(project.deleted),
    storedBytes: number(project.bytes_stored, 0),
    bytesIn: number(project.bytes_in, 0),
    bytesOut: number(project.bytes_out, 0),
    saves: number(project.saves, null),
    aiSaves: number(project.ai_saves, null),
  }
}

function number<T extends number | null>(value: unknown, otherwise: T): number | T {
  return typeof value === 'number' && Number.isFinite(value) ? value : otherwise
}
