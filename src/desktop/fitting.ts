type Size = { width: number; height: number }

/** What a window asks for, no larger than the room that there is. */
export function fitting<Asked extends Size>(asked: Asked, room: Size): Asked {
  return { ...asked, width: Math.min(asked.width, room.width), height: Math.min(asked.height, room.height) }
}
