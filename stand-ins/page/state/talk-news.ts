import { computed, effect } from '@preact/signals'
import { kept } from './kept.ts'
import { isMe } from './me.ts'
import { file, project, screen } from './place.ts'
import { current } from './projects.ts'
import { isTalkOpen, pathOf, talks } from './talk.ts'

/** Of each project, and of each talk that stood open beside a file, when the newest was said that the person has come to see. */
const heard = kept<Record<string, number>>('heard', {})

/** When somebody else last said something in each talk of the open project. */
const latest = computed(() => {
  const isMine = (name = '') => isMe(name.split('<', 1)[0]!)
  return (talks.value ?? []).map(({ thread, entries }) => ({
    thread,
    at: entries.findLast(({ author }) => !isMine(author.name))?.at ?? 0,
  }))
})

/** The project, wherever its folder moves. */
const told = computed(() => current.value?.repoId ?? project.value ?? '')

const news = computed(() => {
  const since = heard.value[told.value] ?? 0
  return latest.value.filter(({ thread, at }) => at > Math.max(since, heard.value[thread.tk] ?? 0))
})
export const isNews = computed(() => news.value.length > 0)

effect(() => {
  if (!isNews.value) return
  const beside = isTalkOpen.value && news.value.find(({ thread }) => pathOf(thread) === file.value)
  if (screen.value === 'talk') {
    heard.value = { ...heard.peek(), [told.peek()]: Math.max(...latest.peek().map(({ at }) => at)) }
  } else if (beside) heard.value = { ...heard.peek(), [beside.thread.tk]: beside.at }
})
