/** Set to 1, it makes the desktop runtime's executable run a script, without a window. */
export const RUN_AS_SCRIPT = 'ELECTRON_RUN_AS_NODE'
