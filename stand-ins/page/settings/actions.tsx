/*
 * Shows a project's actions with their last runs, and lets the person allow, start and switch
 * them. Two questions feed the screen: the definitions, and the slower one about runs, this
 * computer and the right to allow. Actions joins both by the action's name. The buttons work
 * through the wrapped calls at the end, whose busy state and refusal are shared by whatever uses
 * them; after allowing, starting or switching, both questions are asked anew. While a run is
 * going, each answer sets the timer for the next question.
 */
import type { ComponentChildren } from 'preact'
import { useEffect, useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { since } from '../dates.ts'
import { useAnswer } from '../parts/loading.tsx'
import { Refusal, Unread } from '../parts/notes.tsx'
import { Dialog } from '../parts/question.tsx'
import { listed } from '../people-names.ts'
import { sentence } from '../reword-refusals.ts'
import { approvalOf, mayAllow, type Run, whoSetOff } from '../state/actions.ts'
import { action } from '../state/button-action.ts'
import { onlyReads } from '../state/get-and-send.ts'
import { project } from '../state/place.ts'
import { current } from '../state/projects.ts'
import { newest, saveOf } from '../state/time-line.ts'
import { Option, ProgramText, Switch } from './option.tsx'

/**
 * Taken from the bridge's own signature, so it follows any change there. An entry whose ok is
 * false has problems to tell and no title.
 */
type Told = Awaited<ReturnType<typeof velloran.vaultActions>>['actions'][number]
type Definition = Extract<Told, { ok: true }>['definition']

/**
 * The pause between an answer and the next question while a run is going.
 */
const SOON_MS = 2000
/** So long the list waits for how its actions went. */
const LATE_MS = 1500
/**
 * A run in one of these states can still move on, so the screen keeps asking.
 */
const GOING = ['waiting', 'offered', 'running']

/** The project's actions: what waits to be allowed, what ran and what it said, and whether this computer runs them. */
export function Actions() {
  const root = project.value!
  // A newer save may bring other definitions and other runs, so its signature makes both questions
  // be asked again.
  const needs = [root, newest.value?.signature]
  const { answer, failed, again: readAnew } = useAnswer(() => velloran.vaultActions(root), needs)
  // The cloud may be long in answering.
  const { answer: told, again: askAnew } = useAnswer(async () => {
    // Asked side by side, these take as long as the slowest of them. If one rejects, so does the
    // whole; a refusal that comes as an answer is dealt with below.
    const [ran, here, may] = await Promise.all([
      velloran.vaultRuns(root),
      velloran.vaultRunnerHere(root),
      mayAllow(root),
    ])
    // Runs are sorted from the latest end to the earliest, in a copy. One without an end counts as
    // the largest number and comes first. If the runner gave no answer, here is undefined and its
    // section stays away, whereas false shows the switch turned off.
    return {
      may,
      runs: ran.ok ? [...ran.runs].sort((a, b) => endOf(b) - endOf(a)) : [],
      // A terminal that carried them out once leaves this computer on the list, and nobody at work.
      here: here.ok ? here.listening === true : undefined,
      leftAlone: leftAloneIn((here.said as string[] | undefined) ?? []),
      error: ran.ok ? undefined : ran.error,
    }
  }, needs)
  const again = () => {
    readAnew()
    askAnew()
  }
  // What comes later would push the list away from under the mouse.
  const [isLate, setLate] = useState(false)
  useEffect(() => {
    // The third argument is what setLate gets when the time is up.
    const late = setTimeout(setLate, LATE_MS, true)
    return () => clearTimeout(late)
  }, [])
  // The definitions are held back until the runs are here too or 1500 ms have passed, whichever
  // comes first. Until then the list is empty.
  const { actions = [] } = (told || isLate) && answer ? answer : {}
  const { runs = [], may, here, leftAlone, error } = told ?? {}
  const isGoing = runs.some(({ state }) => GOING.includes(state))
  // This hangs on told because every answer is a new object: a run that is still going sets one
  // more timer after each answer. Questions therefore wait for the one before, and stop once no
  // run is in GOING.
  useEffect(() => {
    if (!isGoing) return
    const soon = setTimeout(again, SOON_MS)
    return () => clearTimeout(soon)
  }, [told])
  // Whoever may not allow anything sees such a run in the ordinary list, where stateOf says that
  // it waits. The list after this one leaves out what is waiting and keeps one run for each
  // unknown action: with save 10 here, two runs of an unknown action at save 12 give one row.
  const waiting = may ? runs.filter(approvalOf) : []
  // What was let run may have come with a save that is not here yet.
  const ahead = runs.filter(
    (run, at) =>
      !waiting.includes(run) &&
      run.number! > (newest.value?.version ?? 0) &&
      !actions.some(({ name }) => name === run.action) &&
      at === runs.findIndex(({ action: name }) => name === run.action),
  )
  return (
    <>
      {failed && <Unread why={failed} again={again} />}
      {waiting.length > 0 && (
        <section>
          <h2>Waiting for you</h2>
          {waiting.map(run => (
            <Waiting key={run.run} run={run} title={titleOf(run.action, actions)} isHere={here === true} done={again} />
          ))}
          <Refusal of={letRun} />
        </section>
      )}
      <section>
        <h2>What runs by itself</h2>
        {error && current.value?.vaultAt && <Option title={sentence(error)} />}
        {actions.map(one => (
          <Action
            key={one.file}
            action={one}
            last={runs.find(run => run.action === one.name)}
            leftAlone={leftAlone?.get(one.name ?? '')}
            done={again}
          />
        ))}
        {ahead.map(run => (
          <Last key={run.action} title={run.action} when={`From save ${run.number}.`} run={run} />
        ))}
        {answer && told && actions.length + ahead.length === 0 && <Option title="This project has no actions." />}
        <Refusal of={start} />
        <Refusal of={setSecret} />
      </section>
      {here !== undefined && (
        <section>
          <h2>This computer</h2>
          <Switch
            title="Run them here"
            about={`Anybody who can change ${current.value?.name} can then run commands on this computer, with your rights. What others set off waits for you.`}
            on={here}
            busy={runHere.busy.value}
            turn={on => runHere(on).then(again)}
          />
          <Refusal of={runHere} />
        </section>
      )}
    </>
  )
}

/** Why this computer did not take what it was offered, by the action; of each what it said last. */
function leftAloneIn(said: readonly string[]): Map<string, string> {
  // "build: not claimed (no room)" gives build and "no room"; a tail that starts with ": quarn "
  // is cut off. Other lines do not match and drop out below.
  const found = said.map(line => /^\s*(\S+): not claimed \((.+?)(?:: quarn .*)?\)$/.exec(line))
  // A Map keeps the last value given for a key, so a later line about the same action replaces the
  // earlier one.
  return new Map(found.flatMap(words => (words ? [[words[1]!, words[2]!] as const] : [])))
}

/** One that waited long ends after later ones. */
const endOf = ({ finished_at: at }: Run) => at ?? Number.MAX_SAFE_INTEGER

/**
 * An action that is unknown here or could not be read has no title, so its bare name has to do.
 */
const titleOf = (name: string, actions: readonly Told[]) => {
  const found = actions.find(one => one.name === name)
  return found?.ok ? found.title : name
}

type WaitingGiven = { run: Run; title: string; isHere: boolean; done(): void }

/** What somebody else set off, with all that would run: nobody can allow what they did not see. */
function Waiting({ run, title, isHere, done }: WaitingGiven) {
  // The text belongs to one save, the same that letRun sends along, so another save means reading
  // anew. Until there is a text, the button stays off.
  const { answer: text, failed } = useAnswer(() => whatRuns(run), [run.save])
  // Actions shows this only for runs that approvalOf accepted, hence the exclamation mark.
  const { secrets = [] } = approvalOf(run)!
  const where = isHere ? ' on your computer' : ''
  const about = `${whoSetOff(run)} set it off at save ${run.number}. It would run this${where}${secrets.length > 0 ? `, and know ${listed(secrets)}` : ''}:`
  return (
    <>
      <Option title={title} about={about}>
        <button
          type="button"
          class="main"
          disabled={text === undefined || letRun.busy.value}
          onClick={() => letRun(run).then(done)}
        >
          Let it run
        </button>
      </Option>
      {failed && <Option title={sentence(failed)} />}
      {text && <ProgramText text={text} label={`What ${title} runs`} />}
    </>
  )
}

const ACTIONS = '.velloran/actions/'
/**
 * A path ends at the first character outside this set, such as a space or a quote. With the g
 * flag, match gives all the paths, not just the first with its groups.
 */
const NAMED = /\.velloran\/actions\/[\w./-]+/g

/** The definition as that save has it, and the scripts that it names. */
async function whatRuns({ action: name, save }: Run): Promise<string> {
  // Reads a file as it was at the run's save, not as it is in the folder now. It throws on a
  // refusal, so one script that can't be read fails the whole text instead of quietly missing from
  // it.
  const read = async (path: string) => {
    const found = await velloran.vaultFileAt(project.peek()!, path, save!)
    if (!found.ok) throw new Error(found.error)
    return velloran.readFile(found.path)
  }
  const definition = await read(`${ACTIONS}${name}.yml`)
  // With no path found, match gives null, and a Set of null is empty. A script named twice is read
  // once, and other definitions are left out.
  const scripts = [...new Set(definition.match(NAMED))].filter(path => !/\.ya?ml$/i.test(path))
  // Promise.all keeps the scripts in the order of their names in the definition, whichever is read
  // first.
  const texts = await Promise.all(scripts.map(async path => `\n${path}:\n${await read(path)}`))
  return [definition.trim(), ...texts].join('\n')
}

type ActionGiven = { action: Told; last: Run | undefined; leftAlone: string | undefined; done(): void }

function Action({ action: told, last, leftAlone, done }: ActionGiven) {
  const [isAsked, ask] = useState(false)
  const [isTold, tell] = useState(false)
  if (!told.ok) {
    const [problem] = told.problems
    return <Option title={told.file} about={`Line ${problem?.line ?? 1}: ${problem?.message ?? 'it can’t be read'}`} />
  }
  const { title, inputs, name, definition, runsOn } = told
  const run = (given: Record<string, string> = {}) => start(name!, given).then(done)
  // The name comes out of this computer's own reason: "the secret TOKEN is not set" gives TOKEN.
  // It counts only while the run is still offered; in other cases the empty array leaves secret
  // undefined.
  const [, secret] = (last?.state === 'offered' && /^the secret (\w+) is not set/.exec(leftAlone ?? '')) || []
  return (
    <>
      <Last title={title} when={whenOf(definition)} run={last} runsOn={runsOn} leftAlone={leftAlone}>
        {secret && (
          <button type="button" disabled={setSecret.busy.value} onClick={() => tell(true)}>
            Set it…
          </button>
        )}
        {!onlyReads.value && (
          <button type="button" disabled={start.busy.value} onClick={() => (inputs.length > 0 ? ask(true) : run())}>
            Run it now{inputs.length > 0 && '…'}
          </button>
        )}
      </Last>
      {isAsked && <Asked title={title} of={inputs} verb="Run it" then={run} closed={() => ask(false)} />}
      {secret && isTold && (
        <Asked
          title={title}
          of={[{ name: secret, required: true }]}
          verb="Set it"
          isSecret
          then={({ [secret]: value }) => setSecret(secret, value!)}
          closed={() => tell(false)}
        />
      )}
    </>
  )
}

type AskedGiven = {
  title: string
  of: Extract<Told, { ok: true }>['inputs']
  verb: string
  /** Nobody is to read it over the person's shoulder. */
  isSecret?: true
  then(given: Record<string, string>): void
  closed(): void
}

/** What an action wants to know. */
function Asked({ title, of, verb, isSecret, then, closed }: AskedGiven) {
  return (
    <Dialog label={title} closed={closed}>
      <h2>{title}</h2>
      <form
        onSubmit={event => {
          // Without this the browser would submit the form itself and load a page.
          event.preventDefault()
          // Read before the dialog closes, while the form is still there. By its type a form value
          // can also be a file, hence String.
          const given = [...new FormData(event.currentTarget)].map(([name, value]) => [name, String(value)])
          closed()
          // Fields left empty are not passed on: an x of "1" and an empty y become just x.
          then(Object.fromEntries(given.filter(([, value]) => value !== '')))
        }}
      >
        {of.map(({ name, description, default: usual, required }) => (
          <label key={name}>
            {description ?? name}
            <input
              // The types let no field be now this and now that.
              type={(isSecret ? 'password' : 'text') as 'text'}
              name={name}
              defaultValue={usual ?? ''}
              required={required === true}
              title=""
            />
          </label>
        ))}
        <div class="row end">
          <button type="button" onClick={closed}>
            Cancel
          </button>
          <button type="submit" class="main">
            {verb}
          </button>
        </div>
      </form>
    </Dialog>
  )
}

type LastGiven = {
  title: string
  when: string
  run: Run | undefined
  runsOn?: string
  leftAlone?: string | undefined
  children?: ComponentChildren
}

/** How an action's last run went, and what it said. */
function Last({ title, when, run, runsOn, leftAlone, children }: LastGiven) {
  const [isOpen, open] = useState(false)
  const made = useMade(run)
  // A run that waits for approval or for a computer has no log yet. As the log is shown only with
  // this too, one left open closes when such a run becomes the last.
  const hasRun = run?.run !== undefined && !approvalOf(run) && run.state !== 'offered'
  return (
    <>
      <Option
        title={title}
        about={
          <>
            {run?.state === 'failed' && <b class="then">It failed {since(run.finished_at! * 1000)}. </b>}
            {when} {run && run.state !== 'failed' && `${stateOf(run, runsOn, leftAlone)}${made}`}
          </>
        }
      >
        <span class="row">
          {hasRun && (
            <button type="button" aria-expanded={isOpen} onClick={() => open(!isOpen)}>
              What it said
            </button>
          )}
          {children}
        </span>
      </Option>
      {isOpen && hasRun && <Said run={run} title={title} />}
    </>
  )
}

/** ": it made save 212" */
function useMade(run: Run | undefined): string {
  // Without a save made by the run nothing is looked up. Otherwise saveOf gets the number after
  // the run's own, 212 for a run at 211.
  const { answer } = useAnswer(
    async () => run?.made && saveOf(project.peek()!, run.made, (run.number ?? 0) + 1),
    [run?.made],
  )
  // Every case ends the sentence, because stateOf leaves out its full stop. Until the save is
  // found, the text does without its number.
  return answer ? `: it made save ${answer.version}.` : run?.made ? ': it made a save.' : '.'
}

/**
 * The order of the checks matters. Approval goes first, since such a run has a state as well, and
 * this computer's own reason goes before the general words for an offered run. Last tells of
 * failed runs itself and does not call this for them.
 */
function stateOf(run: Run, runsOn = 'maker', leftAlone?: string): string {
  const called = runsOn === 'maker' || runsOn === 'team' ? '' : ` called ${runsOn}`
  const { state, finished_at: ended, seconds } = run
  if (approvalOf(run)) return 'It waits until whoever manages the project allows it'
  if (state === 'running') return 'It runs now'
  if (state === 'offered' && leftAlone) return `This computer does not run it: ${leftAlone}`
  if (state === 'offered' || state === 'waiting') return `It waits for a computer${called} to run it`
  if (state === 'expired') return `No computer${called} took it`
  // The end is in seconds, but since takes milliseconds.
  const time = ended === null ? 'run' : `run ${since(ended * 1000)}`
  // Rounded, but at least 1: a run of 0.3 seconds counts as 1, one of 74.6 as 75.
  const took = seconds === null ? '' : `, ${count(Math.max(1, Math.round(seconds)), 'second')}`
  return `Last ${time}${state === 'nothing' ? ', and changed nothing' : took}`
}

/** "With each save of chapters that is sent." */
function whenOf({ on }: Definition): string {
  // The first trigger found decides the words, so an action with both push and schedule is
  // described by its saves alone. An empty list of paths names none.
  if (on.push) return `With each save${on.push.paths.length > 0 ? ` of ${listed(on.push.paths)}` : ''} that is sent.`
  if (on.schedule) return 'At set times.'
  return on.action ? `After ${listed(on.action)}.` : 'When you start it.'
}

function Said({ run, title }: { run: Run; title: string }) {
  // The state is in the list so that a log opened during a run is fetched again when the run ends.
  const { answer, failed } = useAnswer(
    () => velloran.vaultRunLog(project.peek()!, run.run!, { action: run.action, branch: run.branch_name ?? undefined }),
    [run.run, run.state],
  )
  // The call itself can fail, or it can answer with a refusal, which is told apart below by ok.
  if (failed) return <Option title={sentence(failed)} />
  if (!answer) return null
  return answer.ok ? (
    <ProgramText text={answer.log.trim()} label={`What ${title} said`} />
  ) : (
    <Option title={sentence(answer.error)} />
  )
}

/**
 * The save goes along with name and branch, so that the approval names the save whose text was on
 * the screen.
 */
const letRun = action(({ action: name, branch_name: branch, save }: Run) =>
  velloran.vaultActionApprove(project.peek()!, name, { branch: branch ?? undefined, save }),
)
const start = action((name: string, inputs: Record<string, string>) =>
  velloran.vaultActionStart(project.peek()!, name, { inputs }),
)
const setSecret = action((name: string, value: string) =>
  velloran.vaultActionSecretSet({ project: project.peek()! }, name, value),
)
const runHere = action((on: boolean) => velloran.vaultRunnerSwitch(project.peek()!, on, {}))
