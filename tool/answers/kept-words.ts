/** Which lines of the never-share list stayed, although the save that was brought here lacks them. */
export function keptWords({ keptNeverShare = [] }: { keptNeverShare?: string[] }): string | undefined {
  return keptNeverShare.length > 0
    ? `still never shared, though that save shares it: ${keptNeverShare.join(', ')}`
    : undefined
}
