import { looks, person, reply } from './table.ts'

/** A picture of the screen for the page, as data addresses: at first only a tiny one, to be shown blurred. */
export type ColorsPreview = { full: string | null; blur: string }

/** What the page can ask about pictures of the screen and colours. */
export const captureChannels = {
  pickColorLive: looks('color-picker:live', [person]),
  captureScreenForColors: looks('color:capture-screen', [person]),
  captureFullScreenForColors: looks('color:capture-full-screen', [person]),
  onColorsPreview: reply<[preview: ColorsPreview]>('colors:preview'),
}
