/** Where a project can be hosted; chosen when it is first published. */
export const REGION_LABEL = {
  wnam: 'North America (West)',
  enam: 'North America (East)',
  weur: 'Western Europe',
  eeur: 'Eastern Europe',
  apac: 'Asia',
  oc: 'Oceania',
} as const

export type Region = keyof typeof REGION_LABEL

export const REGIONS = Object.keys(REGION_LABEL) as Region[]

export function isRegion(value: unknown): value is Region {
  return typeof value === 'string' && Object.hasOwn(REGION_LABEL, value)
}

export function regionWords(region: Region): string {
  return `${REGION_LABEL[region]} (${region})`
}

export function regionRefusal(value: unknown): string {
  const known = REGIONS.map(region => `${region} (${REGION_LABEL[region]})`).join(', ')
  return `"${String(value)}" is not a region; one of ${known}`
}

export const REGION_FIXED = 'region_fixed'

export function regionFixedWords(name: string, region: Region): string {
  return `${name} is hosted in ${regionWords(region)}, chosen when it was made, and a region never changes; somewhere else is a new project (\`quarn republish --yes --region <id>\`)`
}
