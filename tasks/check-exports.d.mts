export function needlessExports(house?: string): string[]
