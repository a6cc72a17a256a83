import { asked } from '../state/question.ts'
import { Over } from './over.tsx'

export function Question() {
  const { value } = asked
  if (!value) return null
  const end = (yes: boolean) => {
    asked.value = undefined
    value.answered(yes)
  }
  return (
    <Over label={value.title} about="asked" closed={() => end(false)}>
      <h2>{value.title}</h2>
      <p id="asked">{value.text}</p>
      <div class="row end">
        <button type="button" onClick={() => end(false)}>
          Cancel
        </button>
        <button type="button" class="main" onClick={() => end(true)}>
          {value.verb}
        </button>
      </div>
    </Over>
  )
}
