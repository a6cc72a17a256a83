/** A wait as it passes here: `VELLORAN_PACE` shortens those that a test could not sit through. */
export function paced(ms: number): number {
  return ms * (Number(process.env.VELLORAN_PACE) || 1)
}
