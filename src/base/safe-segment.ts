/** A name made into one folder name that every platform takes. */
export function safeSegment(name: string): string {
  return (
    name
      .trim()
      .replace(/[<>:"/\\|?*]+/g, '-')
      .replace(/[. ]+$/, '') || 'Project'
  )
}
