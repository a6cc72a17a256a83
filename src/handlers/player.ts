/*
 * Passes requests about film players on to the given `films`, with the person who asks as first
 * argument wherever a player is concerned. It keeps no state and checks nothing itself.
 */
import type { playerChannels } from '../channels/player.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { FilmPlayers } from '../media/mpv/film-players.ts'

export const playerHandlers = (films: FilmPlayers) =>
  ({
    rect: (person, id, rect) => films.place(person, id, rect),
    command: (person, id, command) => films.command(person, id, command),
    close: (person, id) => films.close(person, id),
    available: () => films.available(),
    open: (person, source, rect, options) => films.open(person, source, rect, options),
    get: (person, id, property) => films.get(person, id, property),
  }) satisfies HandlersOf<typeof playerChannels>
