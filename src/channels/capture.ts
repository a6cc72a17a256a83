import { person, reply, request } from './table.ts'

/** A picture of the screen for the page, as data addresses: at first only a tiny one, to be shown blurred. */
export type ColorsPreview = { full: string | null; blur: string }

/** What the page can ask about pictures of the screen and colours. */
export const captureChannels = {
  pickColorLive: request('color-picker:live', [person]),
  captureScreenForColors: request('color:capture-screen', [person]),
  captureFullScreenForColors: request('color:capture-full-screen', [person]),
  onColorsPreview: reply<[preview: ColorsPreview]>('colors:preview'),
}
