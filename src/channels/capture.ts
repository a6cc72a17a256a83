import { person, reply, request } from './table.ts'

/** What the page can ask about pictures of the screen and colours. */
export const captureChannels = {
  pickColorLive: request('color-picker:live', [person]),
  captureScreenForColors: request('color:capture-screen', [person]),
  captureFullScreenForColors: request('color:capture-full-screen', [person]),
  onColorsPreview: reply<unknown[]>('colors:preview'),
}
