import { basename } from 'node:path'
import { within } from '../../base/time-limit.ts'
import { agentName } from '../../install/agent-names.ts'
import { tellsOfClashes } from '../rules/own-folders.ts'
import type { ThreadEntry } from '../team/board-records.ts'
import { type ClaimRecord, projectClaims } from '../team/claims.ts'
import { postsInOrder } from '../team/news-first.ts'
import {
  changedFilesLine,
  claimLine,
  NAME_WORDS,
  quotedEntry,
  saidName,
  saveLine,
  tagLine,
} from '../team/news-lines.ts'
import { type PresenceMachine, type PresenceSession, projectPresence } from '../team/presence.ts'
import type { ProjectNews } from '../team/since.ts'
import { threadRead } from '../team/thread-read.ts'
import type { AgentEvent, AgentSession, HookContext } from './agent-event.ts'
import { hookFeed, hookSince, pumpFeed } from './news-feed.ts'
import { pathUnder } from './project-paths.ts'

const HOOK_START_WAIT_MS = 15_000
const TEAM_ENTRIES_READ = 50
/** How many of the team's own posts are shown beside the pinned ones. */
export const BOARD_START_POSTS = 20
const PATHS_MOST = 10

/** Who works in a project, and what moved there since this copy last met the vault. */
export async function startNews(root: string, event: AgentEvent, context: HookContext): Promise<string[]> {
  const until = Date.now() + HOOK_START_WAIT_MS
  const inTime = <Value>(reading: Promise<Value>) =>
    within(reading, Math.max(0, until - Date.now())).catch(() => undefined)
  const [claims, presence, posts, news] = await Promise.all([
    inTime(projectClaims(root)),
    inTime(projectPresence(root)),
    inTime(threadRead(root, {}, { limit: TEAM_ENTRIES_READ })),
    inTime(standAtNews(root, context, inTime)),
  ])
  const project = saidName(basename(root))
  const lines = [
    ...context.sessions.map(session => besideLine(project, session)),
    ...(claims?.ok ? claims.claims : []).map(
      claim => `- claimed: ${claimLine(asHeardBy(event, claim, context.sessions))}`,
    ),
    ...(presence?.ok ? presence.machines : []).filter(({ mine }) => !mine).flatMap(one => elsewhereLines(project, one)),
  ]
  if (!news?.ok) return lines
  const teamPosts = posts?.ok ? teamsOwn(posts.entries).map(entry => quotedEntry({ thread: posts.thread, entry })) : []
  return [...lines, ...teamPosts, ...(await movedLines(root, event, context, news))]
}

/** From here on the session's news follow its start, which itself tells all that came before. */
async function standAtNews(
  root: string,
  { own, rings }: HookContext,
  inTime: (reading: Promise<void>) => Promise<unknown>,
): Promise<ProjectNews | { ok: false }> {
  const count = rings?.(root) ?? null
  if (own && count !== null) {
    const feed = hookFeed(root)
    feed.usedAt = Date.now()
    feed.want = Math.max(feed.want, count)
    await inTime(pumpFeed(root, feed))
    feed.heard.set(own, feed.seq)
  }
  return hookSince(root, count, HOOK_START_WAIT_MS)
}

function besideLine(project: string, { client, status, files }: AgentSession): string {
  const touched = files.length > 0 ? `, ${files.length} ${files.length === 1 ? 'file' : 'files'} touched` : ''
  return `- also working in ${project} on this machine now: a ${client} session (${status}${touched})`
}

function elsewhereLines(project: string, { name, sessions }: PresenceMachine): string[] {
  const who = saidName(name, NAME_WORDS) || 'someone'
  return sessions.map(session => {
    const branch = session.branch?.name ? `, branch ${saidName(session.branch.name)}` : ''
    const state = `${saidName(session.status)}${branch}`
    return `- working on ${project} elsewhere now: ${who}'s ${saidName(session.client)} session (${state})${filesOf(session)}`
  })
}

function filesOf({ editing = [], reading = [] }: PresenceSession): string {
  const named = (what: string, paths: string[]) =>
    paths.length > 0
      ? `, ${what} ${paths
          .slice(0, PATHS_MOST)
          .map(path => saidName(path))
          .join(', ')}`
      : ''
  return named('editing', editing) + named('reading', reading)
}

/** The pinned posts, then the newest others. */
function teamsOwn(entries: ThreadEntry[]): ThreadEntry[] {
  const pinned = entries.filter(entry => entry.pinned && !entry.replyTo)
  const others = entries.filter(entry => !entry.pinned)
  return [...pinned, ...others.slice(-BOARD_START_POSTS).toReversed()]
}

async function movedLines(
  root: string,
  event: AgentEvent,
  { own }: HookContext,
  { threads, saves, files, tags }: ProjectNews,
): Promise<string[]> {
  const touched = (own?.touched ?? []).flatMap(file => pathUnder(root, file) ?? [])
  const ordered = await postsInOrder(root, event, touched)
  const posts = threads.entries.filter(({ thread }) => thread.level !== 'team').toReversed()
  const changed = files.flatMap(({ path }) => (tellsOfClashes(path) ? [] : saidName(path)))
  return [
    ...ordered(posts).map(quotedEntry),
    ...saves.toReversed().map(saveLine),
    ...changedFilesLine('files those saves changed', changed),
    ...tags.map(tagLine),
  ]
}

/** The names under which a session writes. Not every agent tells its commands which of its sessions runs them. */
export function ownNames({ client, session }: AgentEvent, sessions: AgentSession[]): string[] {
  const isAlone = sessions.every(other => other.client !== client)
  return [agentName(client, session), ...(isAlone ? [agentName(client)] : [])]
}

/** The service asks for a person's claims, but the agent's own are "yours" to the agent. */
export function asHeardBy(event: AgentEvent, claim: ClaimRecord, sessions: AgentSession[]): ClaimRecord {
  return { ...claim, mine: claim.kind === 'agent' && ownNames(event, sessions).includes(claim.name ?? '') }
}
