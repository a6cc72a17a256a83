export function layerFaults(house?: string): string[]
