import { computed, effect } from '@preact/signals'
import { kept } from './kept.ts'
import { isMe } from './me.ts'
import { project, screen } from './place.ts'
import { current } from './projects.ts'
import { talks } from './talk.ts'

/** Of each project, when the newest was said of what the person has come to see. */
const heard = kept<Record<string, number>>('heard', {})

/** When somebody else last said something in the open project. */
const latest = computed(() => {
  const isMine = (name = '') => isMe(name.split('<', 1)[0]!)
  const times = (talks.value ?? []).map(
    ({ entries }) => entries.findLast(({ author }) => !isMine(author.name))?.at ?? 0,
  )
  return times.reduce((a, b) => Math.max(a, b), 0)
})

/** The project, wherever its folder moves. */
const told = computed(() => current.value?.repoId ?? project.value ?? '')

export const isNews = computed(() => latest.value > (heard.value[told.value] ?? 0))

effect(() => {
  if (screen.value !== 'talk' || !isNews.value) return
  heard.value = { ...heard.peek(), [told.peek()]: latest.peek() }
})
