/** The words for kinds of files, and how such files end. */
const FILE_TYPE_EXTENSIONS: Record<string, string> = {
  video: '.mp4 .mkv .avi .mov .wmv .flv .webm .m4v',
  audio: '.mp3 .flac .wav .aac .ogg .m4a .wma .opus',
  image: '.jpg .jpeg .png .gif .bmp .webp .svg .tiff .ico .heic .avif',
  document: '.docx .doc .odt .pdf .txt .rtf .md .pages',
  code: '.ts .tsx .js .jsx .py .rs .go .java .c .cpp .cs .rb .php .zig .swift .kt .lua .dart .sh .bash .zsh .ps1',
  spreadsheet: '.xlsx .xls .csv .ods .numbers .tsv',
  presentation: '.pptx .ppt .key .odp',
  application: '.exe .msi .appx .msix .lnk .appref-ms',
  repo: '',
}
const STRUCTURAL_TYPES = ['folder', 'folders', 'repo', 'repos']

/** Whether the word asks for folders or repositories, which no ending tells. */
export function isStructuralType(type: string): boolean {
  return STRUCTURAL_TYPES.includes(type.toLowerCase())
}

/** How files of a type end; a word that names no type is an ending itself. */
function getExtensionsForType(type: string): string[] {
  const word = type.toLowerCase()
  const known = Object.hasOwn(FILE_TYPE_EXTENSIONS, word) ? FILE_TYPE_EXTENSIONS[word] : undefined
  if (known !== undefined) return known.split(' ').filter(Boolean)
  return [word.startsWith('.') ? word : `.${word}`]
}

/** Tells of a path whether it ends as files of a type do. */
export function hasExtensionOf(type?: string): (path: string) => boolean {
  const endings = type && !isStructuralType(type) ? getExtensionsForType(type) : []
  return path => endings.length === 0 || endings.some(end => path.slice(-end.length).toLowerCase() === end)
}
