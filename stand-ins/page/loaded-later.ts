// What the page loads once somebody comes to it, in one piece: the start would grow by more than each further piece takes off.

export { PdfPages } from './parts/compare/pdf-pages.tsx'
export { chooseNumber, goOn, placesToChoose, Together } from './parts/compare/put-together.tsx'
export { SignIn } from './parts/sign-in.tsx'
export { ScreenPicture } from './screens/screen-picture.tsx'
export { Settings } from './screens/settings.tsx'
