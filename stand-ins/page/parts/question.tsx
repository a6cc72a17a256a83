import { answer, asked } from '../state/question.ts'
import { Dialog } from './dialog.tsx'

export function Question() {
  const { value } = asked
  if (!value) return null
  return (
    <Dialog label={value.title} about="asked" closed={() => answer(false)}>
      <h2>{value.title}</h2>
      <p id="asked">{value.text}</p>
      <div class="row end">
        <button type="button" onClick={() => answer(false)}>
          Cancel
        </button>
        <button type="button" class="main" onClick={() => answer(true)}>
          {value.verb}
        </button>
      </div>
    </Dialog>
  )
}
