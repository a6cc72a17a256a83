export function whoShares(house: string, folders: string[]): { alone: string[]; together: string[] }
