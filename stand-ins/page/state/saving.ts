import { computed, effect } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { sayAloud } from '../read-aloud.ts'
import { sentence } from '../reword-refusals.ts'
import { actionHere } from './button-action.ts'
import { changed, isAllThere, refreshChanges, ticked } from './changes.ts'
import { draft, writeDraft } from './drafts.ts'
import { checkCloud, noteSaved } from './get-and-send.ts'
import { project } from './place.ts'
import { take, tellOf } from './projects.ts'
import { newest, refreshTime } from './time-line.ts'

/** What the person says about the next save. */
export const message = computed(() => draft('save'))
export const setMessage = (text: string) => writeDraft('save', text)

/** Saves the ticked files. `yes` saves even where most of the project's files are gone. */
export const save = actionHere(async (yes?: boolean) => {
  const at = project.peek()
  // Whoever comes from another program may be quicker than the news of what that has just written.
  if (changed.peek()?.length === 0) await refreshChanges()
  const files = ticked.peek()
  const said = message.peek()
  if (at === undefined || at !== project.peek() || files.length === 0) return undefined
  const all = files.length === changed.peek()?.length
  const options = { all, yes: yes === true, ticked: all ? [] : files.map(({ rel }) => rel) }
  const { saved, ...state } = await velloran.vaultSaveNow(at, said.trim() || undefined, options)
  take(state)
  // Where Velloran had just saved these files by itself, the words wait for the next save.
  if (saved.saved && draft('save', at) === said) writeDraft('save', '', at)
  if (saved.saved) {
    if (at === project.peek()) noteSaved()
    sayAloud(`Saved ${count(files.length, 'file')}.`)
  }
  if (saved.heldBack) tellOf(at, sentence(saved.heldBack))
  void checkCloud()
  await Promise.all([refreshChanges(), refreshTime()])
  return saved.code === 'mass_delete' ? { ...saved, error: deletesMany(saved) } : saved
})

effect(() => {
  if (isAllThere.value && save.refused.value?.code === 'mass_delete') save.forget()
})

// A window that was closed during a save could not drop its words: they are in it.
effect(() => {
  const [last, words] = [newest.value, message.peek().trim()]
  if (last && words !== '' && !save.busy.peek() && last.message.trim() === words) setMessage('')
})

function deletesMany({ deleting = 0, of }: { deleting?: number; of?: number | null }): string {
  const files = of ? `${deleting.toLocaleString('en')} of ${count(of, 'file')}` : count(deleting, 'file')
  return `Not saved: this save would delete ${files}. Is that what you want?`
}

export const forgetSaving = (): void => save.forget()
