import { AIR, type AirQuestion } from '../../../shared/protocol.ts';
import { openSocket } from '../../shared/socket.ts';

export const socket = openSocket();

/** Every render page of the account answers with what it shows. */
export const askForAir = () => socket.emit('template:size', { itemId: AIR, asks: true } satisfies AirQuestion);
