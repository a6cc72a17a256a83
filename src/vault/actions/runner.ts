import { basename, resolve } from 'node:path'
import { isId } from '../../base/ids.ts'
import { asFields } from '../../base/json-of.ts'
import { plainLine, plainText } from '../../base/plain-text.ts'
import type { Question } from '../../base/question.ts'
import { sendsFor } from '../cloud/credential.ts'
import { showInApp } from '../service-calls/show-in-app.ts'
import { boardOfTeam } from '../team/team-board.ts'
import { type CloudAnswer, type CloudRefusal, whileAway } from './runner-cloud.ts'
import { type RunnerHost, runnerHost, type Say } from './runner-host.ts'
import { type RunnerLoop, runnerLoop, type ServedTeam } from './runner-loop.ts'
import { isListed, listRunners, machineOf, registerRunner, runnerWarning, unregisterRunner } from './runner-machine.ts'
import {
  type AskedPlace,
  heldPlaces,
  holdPlace,
  isAgreed,
  keepAgreed,
  NOT_PUBLISHED,
  type RunnerPlace,
  releasePlace,
  runnerKey,
  runnerPlaceOf,
  wasAgreed,
} from './runner-place.ts'

export const RUNNER_NEEDS_APP =
  "switching this machine on needs the person's yes: open Velloran on this machine and ask again, or, on a machine with no app, make a one-time code on the website (Account, Keys: Switch on a machine) and run `quarn runner start --enroll <code>`"
export const RUNNER_NOT_CONFIRMED = {
  ok: false,
  code: 'not_confirmed',
  error: 'not switched on: the person said no, or nobody answered within a minute',
} as const
const OF_ANOTHER = { ...RUNNER_NOT_CONFIRMED, error: 'it was switched on by another account' }

const MOST_SAID = 200
const SAID_DROPPED = 100
const SAID_SHOWN = 8

type Held = { loop: RunnerLoop; said: string[] }

/** The places served by this process from their switching on to their switching off, by their keys. */
const runnerLoops = new Map<string, Held>()
let isResumed = false

type RunnerOptions = {
  /** The machine's name, which is kept. */
  name?: string | undefined
  /** A one-time code from the website, which stands for the person's yes. */
  enroll?: string | undefined
  /** The place is served until it is switched off, also after the next start. */
  hold?: boolean | undefined
  /** Only the runs offered now. */
  once?: boolean | undefined
  /** False registers the machine and leaves it at that. */
  listen?: boolean | undefined
  say?: Say | undefined
  /** It is switched on since an earlier start. */
  resumed?: boolean | undefined
  /** The account as which the person has just said yes. */
  agreedAs?: string | undefined
}

type RunnerStarted = CloudAnswer & { here?: true; listening?: true; loop?: RunnerLoop }

/** Makes this machine a runner of a place, with its person's yes. */
export async function runnerStart(asked: AskedPlace, options: RunnerOptions = {}): Promise<RunnerStarted> {
  const place = runnerPlaceOf(asked)
  if (!place) return { ...NOT_PUBLISHED }
  const refusal = await consentRefusal(place, asked, options)
  if (refusal) return { ...refusal }
  const register = () => registerRunner(runnerHost(), place, options.name, options.enroll)
  // Just after a computer has started, its network may still be on its way.
  const registered = await (options.resumed ? whileAway(register) : register())
  if (registered.ok) keepAgreed(runnerHost().dataDir(), place)
  if (!registered.ok || options.listen === false) return registered
  const loop = runnerLoops.get(runnerKey(place))?.loop ?? listen(place, options)
  return { ...registered, here: true, listening: true, loop }
}

/** Why the machine may not be switched on; nothing when its person agreed, now or before. */
async function consentRefusal(
  place: RunnerPlace,
  asked: AskedPlace,
  { resumed, enroll, agreedAs, name }: RunnerOptions,
): Promise<CloudRefusal | undefined> {
  if (enroll || (agreedAs && sendsFor(agreedAs))) return undefined
  if (resumed) {
    const dataDir = runnerHost().dataDir()
    return isAgreed(dataDir, place) || !wasAgreed(dataDir, place) ? undefined : { ...OF_ANOTHER }
  }
  const needed = await runnerConsentNeeded(place, asked, name)
  if (!needed.ok) return needed
  const answer = needed.ask ? await askRunnerConsent(needed.ask) : 'yes'
  if (answer === 'yes') return undefined
  return answer === 'no' ? { ...RUNNER_NOT_CONFIRMED } : { ok: false, code: 'needs_app', error: RUNNER_NEEDS_APP }
}

/**
 * What its person must be asked before this machine serves a place; nothing where they said yes before, here and as the same
 * account. That the cloud lists the machine is no yes of theirs.
 */
export async function runnerConsentNeeded(
  place: RunnerPlace,
  asked: AskedPlace,
  name?: string,
): Promise<{ ok: true; ask?: RunnerAsk } | CloudRefusal> {
  const host = runnerHost()
  if (isAgreed(host.dataDir(), place)) return { ok: true }
  const list = await listRunners(host, place)
  // Without the cloud, or a sign-in, nobody's yes would help.
  if (!list.ok && ['offline', 'signed_out', 'no_token'].includes(list.code ?? '')) return list
  const ask: RunnerAsk = {
    confirm: 'runner-on',
    place: await shownPlace(place, asked),
    kind: 'team' in place ? 'team' : 'project',
    machine: machineOf(host, name).name,
    warning: runnerWarning(place),
  }
  return { ok: true, ask }
}

async function shownPlace(place: RunnerPlace, asked: AskedPlace): Promise<string> {
  if ('team' in place) return runnerTeamShown(place.team)
  const folder = asked.project ?? place.project
  return isId(folder) ? folder : basename(resolve(folder))
}

/** A team as people call it. */
export async function runnerTeamShown(team: string): Promise<string> {
  const header = await boardOfTeam(team).catch(() => undefined)
  return plainLine(asFields(asFields(header).team).name) || team
}

/** What a person is asked before this machine becomes a runner. */
type RunnerAsk = {
  confirm: 'runner-on'
  /** The place by its name. */
  place: string
  kind: 'team' | 'project'
  /** Under which name this machine will run. */
  machine: string
  warning: string
}

/** The same in words. It may come from another process, which gave it any type. */
export function runnerQuestion(ask: { [Field in keyof RunnerAsk]?: unknown }): Question {
  const machine = plainLine(ask.machine) || 'this computer'
  const place = `${ask.kind === 'team' ? 'the team' : 'the project'} ${plainLine(ask.place)}`
  return {
    title: 'Switch this computer on as a runner?',
    text: `Switch ${machine} on to run ${place}'s actions?`,
    detail: `${plainText(ask.warning)}\n\nYou can switch it off again in the project's Actions.`,
    yes: 'Switch on',
    no: 'No',
  }
}

type RunnerConsent = 'yes' | 'no' | 'unavailable'

async function askRunnerConsent(ask: RunnerAsk): Promise<RunnerConsent> {
  const answer = await showInApp(ask)
  if (answer.shown) return answer.yes === true ? 'yes' : 'no'
  // Shown to somebody who did not answer: that is no yes.
  return answer.timedOut ? 'no' : 'unavailable'
}

function listen(place: RunnerPlace, { hold, once, say }: RunnerOptions): RunnerLoop {
  const said: string[] = []
  const host = runnerHost(line => {
    said.push(line)
    if (said.length > MOST_SAID) said.splice(0, SAID_DROPPED)
    say?.(line)
  })
  const served = 'team' in place ? { projects: [], team: servedTeam(place.team) } : { projects: [place.project] }
  const loop = runnerLoop(host, { ...served, ...(once !== undefined && { once }), isOn: switchWatch(host, place) })
  if (hold) {
    runnerLoops.set(runnerKey(place), { loop, said })
    holdPlace(host.dataDir(), place)
  }
  return loop
}

/** Tells whether the machine is still a runner of the place. Only one that was listed before can have been taken off. */
function switchWatch(host: RunnerHost, place: RunnerPlace): () => Promise<boolean> {
  let wasListed = false
  const isOn = async () => {
    const list = await listRunners(host, place)
    // What is no list says nothing of this machine.
    if (!list.ok || !Array.isArray(list.runners)) return true
    const isHere = isListed(list)
    const isOff = wasListed && !isHere
    wasListed ||= isHere
    if (isOff) forgetPlace(host, place)
    return !isOff
  }
  void isOn()
  return isOn
}

function servedTeam(id: string): ServedTeam {
  return {
    id,
    async projects() {
      const header = await boardOfTeam(id)
      return header.ok ? header.projects.map(project => project.id).filter(isId) : []
    },
  }
}

export async function runnerStop(asked: AskedPlace): Promise<CloudAnswer> {
  const place = runnerPlaceOf(asked)
  if (!place) return { ...NOT_PUBLISHED }
  const host = runnerHost()
  runnerLoops.get(runnerKey(place))?.loop.close()
  forgetPlace(host, place)
  const answer = await unregisterRunner(host, place)
  if (!answer.ok && answer.code !== 'not_found') return answer
  return { ok: true, stopped: true, place, here: false, listening: false }
}

/** The place is switched off: the next start does not take it up again. */
function forgetPlace(host: RunnerHost, place: RunnerPlace): void {
  runnerLoops.delete(runnerKey(place))
  releasePlace(host.dataDir(), place)
}

/** The machines that serve a place, and whether this one is among them. */
export async function runnerStatus(asked: AskedPlace): Promise<CloudAnswer> {
  const place = runnerPlaceOf(asked)
  if (!place) return { ...NOT_PUBLISHED }
  const list = await listRunners(runnerHost(), place)
  if (!list.ok) return list
  const held = runnerLoops.get(runnerKey(place))
  return {
    ...list,
    here: isListed(list),
    listening: held !== undefined,
    said: held?.said.slice(-SAID_SHOWN) ?? [],
    warning: runnerWarning(place),
  }
}

type Resumed = { place: RunnerPlace; ok: boolean; error?: string }

/** Takes up the places that were switched on to stay, once for each process. */
export async function runnerResume(): Promise<Resumed[]> {
  if (isResumed) return []
  isResumed = true
  const resumed: Resumed[] = []
  for (const place of heldPlaces(runnerHost().dataDir())) {
    if (runnerLoops.has(runnerKey(place))) continue
    const started = await runnerStart(place, { hold: true, resumed: true })
    if (started.ok) resumed.push({ place, ok: true })
    else resumed.push({ place, ok: false, error: started.error || started.code || 'refused' })
  }
  return resumed
}

/** The same at a start, which goes on without waiting for it. */
export async function takeUpRunners(): Promise<void> {
  for (const { place, ok, error } of await runnerResume()) {
    if (!ok) console.warn('[runner] could not take up', JSON.stringify(place), error)
  }
}

export function resetForTests(): void {
  for (const { loop } of runnerLoops.values()) loop.close()
  runnerLoops.clear()
  isResumed = false
}
