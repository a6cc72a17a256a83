/** Why a request had no answer: the platform's own words say no more than that it failed, its cause says why. */
export function failureWords(error: unknown): string {
  const { message, cause } = error as Error
  return (cause instanceof Error && cause.message) || message || String(error)
}
