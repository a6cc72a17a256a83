/** What Git is given wherever it is timed: on some machines it is slow only for want of these two settings. */
export const GIT_ENV = {
  ...process.env,
  MALLOC_TOP_PAD_: '67108864',
  MALLOC_TRIM_THRESHOLD_: '268435456',
}
