/** A call of a Windows interface failed. */
export class HResultError extends Error {
  /**
   * Shown in place of "Error" when the failure is printed.
   */
  override readonly name = 'HResultError'
  /** As it came: signed. */
  readonly hresult: number

  /**
   * The context names the call: -2005270526 from "X" gives "X: DXGI_ERROR_NOT_FOUND: no matching
   * output found (0x887A0002)".
   */
  constructor(code: number, context: string) {
    super(`${context}: ${formatHResult(code)}`)
    this.hresult = code
  }
}

/** Throws for a code that stands for a failure. */
export function checkHResult(code: number, context: string): void {
  if (!succeeded(code)) throw new HResultError(code, context)
}

/**
 * The top bit of a code marks failure, which makes it negative as a signed 32-bit number. S_FALSE,
 * 1, counts as success. The code has to come in signed: 0x887a0002 as a positive number would
 * pass.
 */
function succeeded(code: number): boolean {
  return code >= 0
}

function formatHResult(code: number): string {
  // The shift turns the signed code into its unsigned twin. Upper case and eight digits are needed
  // to meet the keys of KNOWN: 1 becomes 0x00000001.
  const hex = `0x${(code >>> 0).toString(16).toUpperCase().padStart(8, '0')}`
  const known = KNOWN[hex]
  return known ? `${known} (${hex})` : hex
}

/** Whether this is the failure with that code, written as Windows' documentation does. */
export function isFailure(error: unknown, ...codes: number[]): boolean {
  // The stored code is signed and the constants are positive, so without the shift they could not
  // be equal: -2005270526 becomes 2289696770, which is 0x887a0002. Errors of other kinds are no
  // match, whatever they carry.
  return error instanceof HResultError && codes.includes(error.hresult >>> 0)
}

/**
 * Unsigned, so meant for isFailure and not for a direct comparison with `hresult`.
 */
export const DXGI_ERROR_NOT_FOUND = 0x887a0002
/**
 * No new frame came within the time given to acquireNextFrame; a still screen is enough for that.
 */
export const DXGI_ERROR_WAIT_TIMEOUT = 0x887a0027
/** The graphics device is gone, or what it showed: another one may work. */
export const DEVICE_LOST = [0x887a0005, 0x887a0006, 0x887a0007, 0x887a0026]

/**
 * Looked up by the exact text that formatHResult builds, so a key with small letters or fewer
 * digits would not be found.
 */
const KNOWN: Record<string, string> = {
  '0x00000000': 'S_OK',
  '0x00000001': 'S_FALSE',
  '0x80004002': 'E_NOINTERFACE: no such interface supported',
  '0x80004005': 'E_FAIL: unspecified failure',
  '0x80070005': 'E_ACCESSDENIED: general access denied',
  '0x80070057': 'E_INVALIDARG: one or more arguments are invalid',
  '0x8007000E': 'E_OUTOFMEMORY: failed to allocate memory',
  '0x80070006': 'E_HANDLE: invalid handle',
  '0x887A0001': 'DXGI_ERROR_INVALID_CALL: the application provided invalid parameter data',
  '0x887A0002': 'DXGI_ERROR_NOT_FOUND: no matching output found',
  '0x887A0003': 'DXGI_ERROR_MORE_DATA: buffer was too small',
  '0x887A0004': 'DXGI_ERROR_UNSUPPORTED: unsupported combination of parameters',
  '0x887A0005': 'DXGI_ERROR_DEVICE_REMOVED: GPU device was removed',
  '0x887A0006': 'DXGI_ERROR_DEVICE_HUNG: GPU device stopped responding',
  '0x887A0007': 'DXGI_ERROR_DEVICE_RESET: GPU was reset',
  '0x887A000A': 'DXGI_ERROR_WAS_STILL_DRAWING: GPU busy, try again',
  '0x887A0028': 'DXGI_ERROR_SESSION_DISCONNECTED: remote session was disconnected',
  '0x887A0029': 'DXGI_ERROR_RESTRICT_TO_OUTPUT_STALE: restrict-to-output info is stale',
  '0x887A0023': 'DXGI_ERROR_REMOTE_CLIENT_DISCONNECTED: remote client was disconnected',
  '0x887A0024': 'DXGI_ERROR_REMOTE_OUTOFMEMORY: remote ran out of memory',
  '0x887A0026':
    'DXGI_ERROR_ACCESS_LOST: duplication surface access was lost (common: UAC prompt, mode change, fullscreen handoff)',
  '0x887A0027': 'DXGI_ERROR_WAIT_TIMEOUT: duplication wait timeout',
  '0x887A002B': 'DXGI_ERROR_ACCESS_DENIED: access to resource denied',
  '0x887A002C': 'DXGI_ERROR_NAME_ALREADY_EXISTS: name already exists',
  '0x887C0002': 'D3D11_ERROR_FILE_NOT_FOUND: file not found',
  '0x887C0001': 'D3D11_ERROR_TOO_MANY_UNIQUE_STATE_OBJECTS: out of unique state slots',
  '0x887C0003': 'D3D11_ERROR_TOO_MANY_UNIQUE_VIEW_OBJECTS: out of unique view slots',
  '0x887C0004':
    'D3D11_ERROR_DEFERRED_CONTEXT_MAP_WITHOUT_INITIAL_DISCARD: deferred context map without initial discard',
}
