import { type FSWatcher, mkdirSync, watch } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { readJsonOr, writeJsonAtomic } from '../../base/json-file.ts'
import { isInFolder, movedAlong, pathKey } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'

const PINS_FILE = 'pins.json'
export const PINS_PER_PROJECT = 500
const SETTLE_MS = 40

/** A save that a person or an AI agent marked, on this machine only. */
export type Pin = {
  sig: string
  by: 'person' | 'agent'
  who: string
  /** The running number of an agent's pins. */
  n?: number
  note?: string
  at: number
}

export type PinChange =
  | { op: 'toggle'; sig: string; by: Pin['by']; who: string }
  | { op: 'add'; pins: { sig: string; note?: string }[]; by: Pin['by']; who: string; replace?: true }
  | { op: 'remove'; sigs?: string[]; by?: Pin['by']; who?: string }

export type PinsAnswer = { ok: true; pins: Pin[] } | { ok: false; pins: Pin[]; error: string }

type PinsFile = { v: 1; projects: Record<string, Pin[]> }

/** The pins of a project, the newest last. */
export function projectPins(root: string): { ok: true; pins: Pin[] } {
  return { ok: true, pins: pinsIn(read(), root) }
}

export function changeProjectPins(root: string, change: PinChange): PinsAnswer {
  const file = pinsFile()
  let answer: PinsAnswer = { ok: true, pins: [] }
  mkdirSync(dirname(file), { recursive: true })
  // Two processes that change it at once would lose a pin.
  withFileLock(file, () => {
    const kept = read()
    const before = pinsIn(kept, root)
    const after = changed(before, change)
    if (typeof after === 'string') {
      answer = { ok: false, pins: before, error: after }
      return
    }
    const pins = after.slice(-PINS_PER_PROJECT)
    const others = Object.entries(kept.projects).filter(([key]) => key !== keyOf(root))
    const projects = Object.fromEntries(pins.length > 0 ? [...others, [keyOf(root), pins]] : others)
    writeJsonAtomic(file, { v: 1, projects } satisfies PinsFile)
    answer = { ok: true, pins }
  })
  return answer
}

/** Keeps the pins of a folder's projects when it was moved. */
export function movePins(from: string, to: string): void {
  const isThere = (key: string) => isInFolder(key, from)
  if (!Object.keys(read().projects).some(isThere)) return
  try {
    withFileLock(pinsFile(), () => {
      const moved = Object.entries(read().projects).map(([key, pins]) => [keyOf(movedAlong(key, from, to)), pins])
      writeJsonAtomic(pinsFile(), { v: 1, projects: Object.fromEntries(moved) } satisfies PinsFile)
    })
  } catch (error) {
    console.warn(`[pins] the pins of ${to} could not be kept: ${(error as Error).message}`)
  }
}

/** The change that the page asks for, or null when it is none. */
export function pinsChangeOf(raw: unknown): PinChange | null {
  if (typeof raw !== 'object' || raw === null) return null
  const { op, sig, pins, sigs, by, who, replace } = raw as Record<string, unknown>
  const pinner = { by: by === 'agent' ? ('agent' as const) : ('person' as const), who: String(who ?? '') }
  if (op === 'toggle') return typeof sig === 'string' ? { op, sig, ...pinner } : null
  if (op === 'add') {
    if (!Array.isArray(pins)) return null
    const named = pins.flatMap((pin: { sig?: unknown; note?: unknown } | null) =>
      typeof pin?.sig === 'string' ? { sig: pin.sig, ...(typeof pin.note === 'string' && { note: pin.note }) } : [],
    )
    return { op, pins: named, ...pinner, ...(replace === true && { replace }) }
  }
  if (op !== 'remove') return null
  return {
    op,
    ...(Array.isArray(sigs) && { sigs: sigs.map(String) }),
    ...((by === 'agent' || by === 'person') && { by }),
    ...(typeof who === 'string' && { who }),
  }
}

/** Hears of changes of the pins, whichever process made them; answers the operation that ends it. */
export function onPinsChanged(listener: () => void): () => void {
  const folder = dirname(pinsFile())
  mkdirSync(folder, { recursive: true })
  let settling: NodeJS.Timeout | undefined
  const watcher: FSWatcher = watch(folder, { persistent: false }, (_, name) => {
    if (name !== PINS_FILE) return
    clearTimeout(settling)
    settling = setTimeout(listener, SETTLE_MS)
  })
  watcher.on('error', () => {})
  return () => {
    clearTimeout(settling)
    watcher.close()
  }
}

/** The pins after a change, or why it can't be made. */
function changed(pins: Pin[], change: PinChange): Pin[] | string {
  if (change.op === 'toggle') return toggled(pins, change)
  if (change.op === 'add') return added(pins, change)
  if (change.op === 'remove') return removed(pins, change)
  return 'pins: toggle, add or remove'
}

function toggled(pins: Pin[], { sig, ...given }: PinChange & { op: 'toggle' }): Pin[] | string {
  const id = pinSig(sig)
  if (!id) return 'name the save by its id'
  const { by, who } = pinner(given)
  const others = pins.filter(pin => !(pin.sig === id && isBy(pin, by, who)))
  return others.length < pins.length ? others : [...pins, { sig: id, by, who, at: Date.now() }]
}

function added(pins: Pin[], { pins: wanted, replace, ...given }: PinChange & { op: 'add' }): Pin[] | string {
  const { by, who } = pinner(given)
  let now = replace ? pins.filter(pin => !isBy(pin, by, who)) : pins
  let n = Math.max(0, ...now.filter(pin => isBy(pin, by, who)).map(pin => pin.n ?? 0))
  for (const { sig, note } of wanted) {
    const id = pinSig(sig)
    if (!id) return 'name every save by its id'
    const said = note?.trim().slice(0, 300)
    const pin = { sig: id, by, who, ...(by === 'agent' && { n: ++n }), ...(said && { note: said }), at: Date.now() }
    now = [...now.filter(other => !(other.sig === id && isBy(other, by, who))), pin]
  }
  return now
}

function removed(pins: Pin[], { sigs, by, who }: PinChange & { op: 'remove' }): Pin[] {
  const named = sigs && new Set(sigs.map(pinSig))
  const isMeant = (pin: Pin) =>
    (!named || named.has(pin.sig)) && (!by || pin.by === by) && (who === undefined || pin.who === who)
  return pins.filter(pin => !isMeant(pin))
}

function pinSig(sig: string): string | null {
  const id = sig.trim().toLowerCase()
  return /^[a-z0-9_.:-]{1,128}$/.test(id) ? id : null
}

function pinner({ by, who }: { by: Pin['by']; who: string }): Pick<Pin, 'by' | 'who'> {
  const isAgent = by === 'agent'
  return { by: isAgent ? 'agent' : 'person', who: who.trim().slice(0, 80) || (isAgent ? 'an agent' : 'you') }
}

function isBy(pin: Pin, by: Pin['by'], who: string): boolean {
  return pin.by === by && pin.who === who
}

function pinsFile(): string {
  return join(vaultHost().userDataDir(), PINS_FILE)
}

function read(): PinsFile {
  const kept = readJsonOr<Partial<PinsFile> | null>(pinsFile(), null)
  const isPins = kept?.v === 1 && typeof kept.projects === 'object' && kept.projects !== null
  return isPins ? (kept as PinsFile) : { v: 1, projects: {} }
}

function pinsIn({ projects }: PinsFile, root: string): Pin[] {
  const pins = Object.hasOwn(projects, keyOf(root)) ? projects[keyOf(root)] : []
  return Array.isArray(pins) ? pins : []
}

function keyOf(root: string): string {
  return pathKey(resolve(root))
}
