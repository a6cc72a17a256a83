/** Pictures that a browser draws by itself. A drawing can be made to take it for ever, and the window with it. */
const DRAWN = /\.(png|jpe?g|gif|webp|avif|bmp)$/i
/** With those that Velloran draws for it. */
const PICTURE = /\.(png|jpe?g|gif|webp|avif|svg|bmp|tiff?)$/i

/** What a browser may be able to play. */
const FILM = /\.(mp4|m4v|webm|mov|mkv)$/i
const SOUND = /\.(mp3|m4a|aac|ogg|opus|wav|flac)$/i

export const isDrawn = (path: string): boolean => DRAWN.test(path)
export const isPicture = (path: string): boolean => PICTURE.test(path)
export const isPdf = (path: string): boolean => /\.pdf$/i.test(path)
export const isFilm = (path: string): boolean => FILM.test(path)
export const isPlayed = (path: string): boolean => FILM.test(path) || SOUND.test(path)
/** What two versions can be put together of: any text, such as a table or a program. */
export const mayBeText = (path: string): boolean => ![isPicture, isPlayed, isPdf].some(isSo => isSo(path))
/** Texts for reading; all others are set in letters of equal width. */
export const isProse = (path: string): boolean => /(^|[/\\])[^.]+$|\.(md|txt|text|markdown|rst|org|tex)$/i.test(path)
