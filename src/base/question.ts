/** What a person reads before something that nobody may do without them. */
export type Question = {
  text: string
  detail: string
  /** On the button that allows it. */
  yes: string
  /** On the other button, which Escape, Return and closing the box stand for; "Cancel" by default. */
  no?: string
  title?: string
  /** It warns of nothing: Velloran itself came up with it. */
  calm?: true
}
