import { computed, effect, signal } from '@preact/signals'
import { LONGEST_IN_WINDOW } from '../../../src/vault/rules/branch-name.ts'
import { type Save, velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { minute } from '../dates.ts'
import { sentence } from '../reword-refusals.ts'
import { action } from '../state/button-action.ts'
import { type Change, changed, clashes, filesOf, refreshChanges } from '../state/changes.ts'
import { areInVersions } from '../state/clash.ts'
import { askedIfLarge, onlyReads, send } from '../state/get-and-send.ts'
import { onceMore, oneByOne } from '../state/in-turn.ts'
import { refreshProject } from '../state/open-project.ts'
import { go, project } from '../state/place.ts'
import { current, ofProject, refreshProjects, tellOf } from '../state/projects.ts'
import { sure } from '../state/question.ts'
import { latest, newest, refreshTime, toNow } from '../state/time-line.ts'
import { Refusal } from './notes.tsx'
import { Dialog } from './question.tsx'

/** The line where everybody meets. */
export const MAIN = 'main'
const LOOKED_AT = 500

/** The lines of the open project, and the one it is on. */
const lines = computed(() => {
  const names = current.value?.branchList?.names ?? []
  return [MAIN, ...names.filter(name => name !== MAIN)]
})
export const line = computed(() => newest.value?.branch ?? current.value?.branchList?.current ?? MAIN)
export const isApart = computed(() => line.value !== MAIN)

export const lineCalled = (name: string): string => (name === MAIN ? 'Main line' : name)

/** How a line of its own differs from the main one. */
export type Apart = {
  /** The newest save of the main line. */
  main: Save
  /** The save that both lines had last. */
  left: Save | undefined
  /** The saves made since, here and there. */
  own: Save[]
  theirs: Save[]
  /** What bringing it in would change there. */
  files: Change[]
}

/** Whether somebody is asked how a new line is called. */
const isTrying = signal(false)

/** Undefined on the main line, and until it is known. */
export const apart = signal<Apart | undefined>()

const refreshApart = onceMore(() =>
  ofProject(
    async root => {
      if (!isApart.peek()) return undefined
      const { rows } = await velloran.vaultHistoryWindow(root, 'all', LOOKED_AT)
      return comparedWithMain(rows)
    },
    // Somebody may have gone back to the main line meanwhile.
    found => void (apart.value = isApart.peek() ? found : undefined),
  ),
)

effect(() => {
  if (!isApart.value) apart.value = undefined
  else if (latest.value) void refreshApart().catch(() => {})
})

/** The list of projects tells their lines as they were when somebody last asked. Others, and AI agents, begin new ones. */
const opened = computed(() => latest.value && project.value)
effect(() => {
  void minute.value
  if (opened.value && !document.hidden) void velloran.vaultBranches(opened.value).then(refreshProjects, () => {})
})

async function comparedWithMain(rows: readonly Save[]): Promise<Apart | undefined> {
  const here = rows.find(({ signature }) => signature === newest.peek()?.signature)
  const main = lastOf(rows.filter(({ branch }) => branch === MAIN))
  if (!here || !main) return undefined
  const [inThis, inMain] = [upTo(here, rows), upTo(main, rows)]
  const own = rows.filter(({ signature }) => inThis.has(signature) && !inMain.has(signature))
  const theirs = rows.filter(({ signature }) => inMain.has(signature) && !inThis.has(signature))
  const left = lastOf(rows.filter(({ signature }) => inMain.has(signature) && inThis.has(signature)))
  const saves = { main, left, own, theirs }
  if (own.length === 0) return { ...saves, files: [] }
  const since = (save: Save) => filesOf({ ...here, parents: [save.signature] })
  const [files, made] = await Promise.all([since(main), left && since(left)])
  // What only changed on the main line stays there as it is.
  const mine = new Set(made?.map(({ path }) => path))
  return { ...saves, files: made ? files.filter(({ path }) => mine.has(path)) : files }
}

/** The one that none of the others came from. Their dates are those of several computers. */
function lastOf(rows: readonly Save[]): Save | undefined {
  const before = new Set(rows.flatMap(({ parents }) => parents))
  return rows.find(({ signature }) => !before.has(signature))
}

/** The ids of a save and of all that it came from. */
function upTo(last: Save, rows: readonly Save[]): Set<string> {
  const known = new Map(rows.map(row => [row.signature, row]))
  const found = new Set<string>()
  const open = [last.signature]
  for (let id = open.pop(); id; id = open.pop()) {
    if (found.has(id)) continue
    found.add(id)
    open.push(...(known.get(id)?.parents ?? []))
  }
  return found
}

const inOrder = oneByOne()

/** Goes to another line of the project. */
export function goTo(name: string): void {
  const root = project.peek()!
  void inOrder(() => wentTo(root, name))
}

/** How the last one went. */
const wentTo = action(switchTo)

/** Begins a line of its own. What is not saved yet comes along. */
const tryApart = action(async (name: string) => {
  if (lines.peek().some(known => lineCalled(known) === name)) return { ok: false, error: `${name} is there already` }
  const root = project.peek()!
  const made = await velloran.vaultCreateBranch(root, name)
  return made.ok ? switchTo(root, made.branch) : made
})

/** Brings all of the line into the main one, and goes there. */
const bringIn = action(async () => {
  const [root, from, files] = [project.peek()!, line.peek(), apart.peek()?.files ?? []]
  if (!current.peek()?.vaultAt) await send()
  if (!current.peek()?.vaultAt) return undefined
  const there = await switchTo(root, MAIN)
  if (!there.ok) return there
  const answer = await velloran.vaultMergeBranch(root, from)
  // Where nothing came of it, one goes on as before.
  if (!answer.ok && answer.code !== 'merge_conflict') await switchTo(root, from)
  else refreshProject()
  if (!answer.ok) return answer
  // What is in two versions is in sight when it is told.
  await refreshChanges()
  const both = answer.superposed ?? []
  const came = files.filter(({ path }) => !both.includes(path)).length
  tellOf(
    root,
    (came > 0 || both.length === 0) && `${count(came, 'file')} of ${from} came into the main line.`,
    both.length > 0 && `${areInVersions(both)}.`,
    answer.aside && sentence(answer.aside),
  )
  return answer
}, maySendFirst)

async function maySendFirst(): Promise<boolean> {
  const { vaultAt, name } = current.peek() ?? {}
  const text = 'Lines come together in the cloud. Nobody else sees the project there until you let them in.'
  return vaultAt !== undefined || sure(`Send ${name} first?`, text, 'Send it')
}

const deleteLine = action(async (name: string) => {
  const root = project.peek()!
  const there = line.peek() === name ? await switchTo(root, MAIN) : undefined
  if (there?.ok === false) return there
  const answer = await velloran.vaultDeleteBranch(root, name)
  await refreshProjects()
  return answer
}, askToDelete)

function askToDelete(name: string): Promise<boolean> {
  const text = 'What was saved only there would be gone for good, for everybody on the project.'
  return sure(`Delete ${name}?`, text, 'Delete it')
}

async function switchTo(root: string, name: string) {
  const unsaved = changed.peek()?.length ?? 0
  // The other line's files are there before the answer, and somebody may have opened one by then.
  if (root === project.peek()) {
    toNow()
    go('changes')
  }
  const answer = await askedIfLarge(yes => velloran.vaultSwitchBranch(root, name, { yes }))
  if (root !== project.peek()) return answer
  if (answer.ok) {
    isTrying.value = false
    const news = [answer.obeyed, answer.aside].map(more => more && sentence(more))
    tellOf(root, unsaved > 0 && `What was not saved yet came along: ${count(unsaved, 'file')}.`, ...news)
  }
  refreshProject()
  await Promise.all([refreshProjects(), refreshTime()])
  return answer
}

// What stood in the way may be saved by now, and is nothing to another project.
const stand = computed(() => `${project.value} ${newest.value?.signature}`)
effect(() => {
  if (stand.value) for (const { forget } of [wentTo, bringIn, deleteLine]) forget()
})

/** In the menu behind the project's name: its lines, where it has more than one, and the way to a new one. */
export function linesOfProject() {
  const all = lines.value.length > 1 ? lines.value : []
  return [
    ...all.map(name => ({ label: lineCalled(name), chosen: name === line.value, act: () => goTo(name) })),
    newest.value && { label: 'Try something apart…', act: () => (isTrying.value = true) },
    isApart.value && { label: `Delete ${line.value}`, act: () => void deleteLine(line.value) },
  ]
}

/** Asks how the new line is called. */
export function TryApart() {
  if (!isTrying.value) return null
  const close = () => {
    isTrying.value = false
    tryApart.forget()
  }
  return (
    <Dialog label="Try something apart" closed={close}>
      <h2>Try something apart</h2>
      <p>
        Save as you like: for the others the project stays as it is, until you bring your changes into its main line.
        {!!changed.value?.length && ' What is not saved yet comes along.'}
      </p>
      <form
        onSubmit={event => {
          event.preventDefault()
          void tryApart(String(new FormData(event.currentTarget).get('name')).trim())
        }}
      >
        <input
          type="text"
          name="name"
          required
          title=""
          maxLength={LONGEST_IN_WINDOW}
          placeholder="What do you want to try?"
          aria-label="Name of the line"
        />
        <Refusal of={tryApart} />
        <div class="row end">
          <button type="button" onClick={close}>
            Cancel
          </button>
          <button type="submit" class="main" disabled={tryApart.busy.value}>
            Try it apart
          </button>
        </div>
      </form>
    </Dialog>
  )
}

/** What is to tell of the project's lines above the list of changes. */
export function Lines() {
  const isWaiting = changed.value?.length !== 0 || clashes.value.length > 0
  return (
    <>
      {!isWaiting && !!apart.value?.files.length && (
        <p class="soft under">
          These differ from the main line.{!onlyReads.value && ' Others get them once you bring them in.'}
        </p>
      )}
      <Refusal of={wentTo} />
      <Refusal of={bringIn} />
      <Refusal of={deleteLine} />
      {wentTo.busy.value && <progress aria-label="Getting the files of that line" />}
    </>
  )
}

/** From a line of its own back to the main one, with what was made there or without it. */
export function WaysToMain() {
  const many = apart.value?.files.length ?? 0
  const isBusy = wentTo.busy.value || bringIn.busy.value
  return (
    <div class="save">
      {many > 0 && changed.value?.length === 0 && !onlyReads.value && (
        <button type="button" class="main" disabled={isBusy} aria-busy={isBusy} onClick={() => bringIn()}>
          {bringIn.busy.value ? 'Bringing them in' : `Bring ${count(many, 'file')} into the main line`}
        </button>
      )}
      <button type="button" disabled={isBusy} onClick={() => goTo(MAIN)}>
        Go to the main line
      </button>
    </div>
  )
}
