import { OUTPUTS, type Output } from '../../../../shared/air.ts';
import { desktop } from '../../../shared/desktop.ts';
import { followPlayers, type Heard, players } from '../../../shared/musicPlayers.ts';
import { desk } from '../desk.ts';
import { socket } from '../events.ts';
import { healthOf, outputs } from './outputs.ts';

/** Without an opener it has a thread of its own: what keeps one of the two busy never stops the other. */
export const openPlayer = () => window.open('/music-player.html', '_blank', 'noopener');

/** What that window is: music is played where the outputs are, and steered from anywhere. */
export const PLAYER_KEY = desktop ? 'Open player' : 'Open remote control';

/** What is heard tells the desktop itself, also when the player is closed; elsewhere the players are believed. */
export function followMusic(): void {
  followPlayers(socket);
  outputs.subscribe(keepMusic);
  players.subscribe(keepMusic);
}

function keepMusic(): void {
  const heard = OUTPUTS.map((output) => [output, nameOn(output)] as const).filter(([, name]) => name !== undefined);
  const music = Object.fromEntries(heard);
  if (JSON.stringify(music) !== JSON.stringify(desk.get().music)) desk.set({ music });
}

const nameOn = (output: Output): string | undefined =>
  desktop ? healthOf(outputs.get(), output)?.music.at(-1)?.name : playerOn(players.get().states, output)?.now?.name;

/** The player of this account that is heard there. */
export const playerOn = (states: Readonly<Record<string, Heard>>, output: Output): Heard | undefined =>
  Object.entries(states).find(
    ([id, { now }]) => !id.startsWith('lan:') && now && !now.isPaused && now.outputs.includes(output),
  )?.[1];
