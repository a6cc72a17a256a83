import { loadKoffi } from '../../hdr-capture/com.ts'

/** What the film's window needs of Windows' own libraries. Throws where they are not there. */
export function windowsCalls() {
  const koffi = loadKoffi()
  const [user32, comctl32, gdi32] = ['user32.dll', 'comctl32.dll', 'gdi32.dll'].map(name => koffi.load(name))
  const pointerRule = koffi.proto(
    'intptr_t __stdcall FilmPointerRule(intptr_t window, uint32_t message, uintptr_t w, intptr_t l, uintptr_t id, uintptr_t data)',
  )
  const bound = {
    CreateWindowExW: user32!.func(
      'intptr_t __stdcall CreateWindowExW(uint32_t more, const char16_t *kind, const char16_t *title, uint32_t style, int x, int y, int width, int height, intptr_t parent, intptr_t menu, intptr_t instance, void *data)',
    ),
    DestroyWindow: user32!.func('bool __stdcall DestroyWindow(intptr_t window)'),
    SetWindowPos: user32!.func(
      'bool __stdcall SetWindowPos(intptr_t window, intptr_t after, int x, int y, int width, int height, uint32_t flags)',
    ),
    GetClientRect: user32!.func('bool __stdcall GetClientRect(intptr_t window, _Out_ uint8_t *rect)'),
    GetWindow: user32!.func('intptr_t __stdcall GetWindow(intptr_t window, uint32_t which)'),
    EnableWindow: user32!.func('bool __stdcall EnableWindow(intptr_t window, bool yes)'),
    SetCursor: user32!.func('intptr_t __stdcall SetCursor(intptr_t cursor)'),
    LoadCursorW: user32!.func('intptr_t __stdcall LoadCursorW(intptr_t instance, uintptr_t name)'),
    SetWindowRgn: user32!.func('int __stdcall SetWindowRgn(intptr_t window, intptr_t region, bool redraw)'),
    SetWindowSubclass: comctl32!.func(
      'bool __stdcall SetWindowSubclass(intptr_t window, void *rule, uintptr_t id, uintptr_t data)',
    ),
    RemoveWindowSubclass: comctl32!.func(
      'bool __stdcall RemoveWindowSubclass(intptr_t window, void *rule, uintptr_t id)',
    ),
    DefSubclassProc: comctl32!.func(
      'intptr_t __stdcall DefSubclassProc(intptr_t window, uint32_t message, uintptr_t w, intptr_t l)',
    ),
    CreateRectRgn: gdi32!.func('intptr_t __stdcall CreateRectRgn(int left, int top, int right, int bottom)'),
    CreateRoundRectRgn: gdi32!.func(
      'intptr_t __stdcall CreateRoundRectRgn(int left, int top, int right, int bottom, int width, int height)',
    ),
    CombineRgn: gdi32!.func('int __stdcall CombineRgn(intptr_t into, intptr_t one, intptr_t other, int how)'),
    DeleteObject: gdi32!.func('bool __stdcall DeleteObject(intptr_t thing)'),
  }
  /** A function of ours that Windows calls for as long as the program runs. */
  const asRule = (rule: PointerRule): unknown => koffi.register(rule, koffi.pointer(pointerRule))
  return { ...(bound as Record<keyof typeof bound, (...values: unknown[]) => Handle>), asRule }
}

export type Handle = number | bigint
export type PointerRule = (window: Handle, message: number, w: Handle, l: Handle) => Handle
export type WindowsCalls = ReturnType<typeof windowsCalls>
