/*
 * Binds the functions of user32 and gdi32 that reading the screen's pixels takes, and hands them
 * out as one object of plain calls. Nothing is kept between calls of gdiCalls, so each one loads
 * and binds anew.
 */
import { requireFfi } from './com.ts'

/**
 * A value as wide as a pointer may be too large for a plain number and then comes as a bigint.
 */
type Handle = number | bigint
export type GdiCalls = ReturnType<typeof gdiCalls>

/** What reading colours from the screen needs of Windows' own libraries. Throws where they are not there. */
export function gdiCalls() {
  const [user32, gdi32] = ['user32.dll', 'gdi32.dll'].map(name => requireFfi().load(name))
  // The prototypes decide how values are converted. Buffers marked _Out_ are filled by Windows;
  // the one marked _Inout_ tells GetDIBits the wanted layout and is written to as well.
  const bound = {
    GetDC: user32!.func('intptr_t __stdcall GetDC(intptr_t window)'),
    ReleaseDC: user32!.func('int __stdcall ReleaseDC(intptr_t window, intptr_t context)'),
    GetCursorPos: user32!.func('bool __stdcall GetCursorPos(_Out_ uint8_t *point)'),
    SetWindowDisplayAffinity: user32!.func(
      'bool __stdcall SetWindowDisplayAffinity(intptr_t window, uint32_t affinity)',
    ),
    CreateCompatibleDC: gdi32!.func('intptr_t __stdcall CreateCompatibleDC(intptr_t like)'),
    CreateCompatibleBitmap: gdi32!.func(
      'intptr_t __stdcall CreateCompatibleBitmap(intptr_t like, int width, int height)',
    ),
    SelectObject: gdi32!.func('intptr_t __stdcall SelectObject(intptr_t context, intptr_t thing)'),
    DeleteObject: gdi32!.func('bool __stdcall DeleteObject(intptr_t thing)'),
    DeleteDC: gdi32!.func('bool __stdcall DeleteDC(intptr_t context)'),
    BitBlt: gdi32!.func(
      'bool __stdcall BitBlt(intptr_t to, int x, int y, int width, int height, intptr_t from, int fromX, int fromY, uint32_t how)',
    ),
    GetDIBits: gdi32!.func(
      'int __stdcall GetDIBits(intptr_t context, intptr_t bitmap, uint32_t first, uint32_t lines, _Out_ uint8_t *bits, _Inout_ uint8_t *info, uint32_t colours)',
    ),
  }
  // Keeps the names exact but loosens the rest: the compiler checks neither the number nor the
  // types of arguments, so callers have to follow the prototypes above.
  return bound as Record<keyof typeof bound, (...values: unknown[]) => Handle>
}
