/** No system opens a longer path. To look for each folder on its way would hold up the whole program. */
export const LONGEST_PATH = 32_767
