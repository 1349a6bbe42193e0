// Starts the stand-ins for everybody who has no such device: `npm run devices`.
import { createInterface } from 'node:readline';
import { codeOf } from '../../../app/src/utils/errors.ts';
import { startAtem } from './atem.ts';
import { startTricaster } from './tricaster.ts';

const TRICASTER_PORT = 5952;

const started = await Promise.all([startTricaster(undefined, TRICASTER_PORT), startAtem('127.0.0.3')]).catch(
  (error) => {
    if (codeOf(error) === 'EADDRINUSE') console.error('The devices run already.');
    else if (codeOf(error) !== 'EADDRNOTAVAIL') throw error;
    else
      console.error(
        'This computer lacks two addresses: sudo ifconfig lo0 alias 127.0.0.2; sudo ifconfig lo0 alias 127.0.0.3',
      );
    process.exit(1);
  },
);
const [tricaster, atem] = started;

console.log(`Two switchers run on this computer. Add them under Connections:

  TriCaster          ${tricaster.url}
  Blackmagic ATEM    ${atem.address}

They need no password. What they are told appears here. Enter lets both fall silent, and speak again; Ctrl-C ends them.
`);
tricaster.events.on('shortcut', (shortcut) => console.log(`TriCaster  ${shortcut}`));
atem.events.on('command', (command) => console.log(`ATEM       ${command}`));

createInterface({ input: process.stdin }).on('line', () => {
  atem.isOff = !atem.isOff;
  if (atem.isOff) tricaster.instead.set('/', () => {});
  else tricaster.instead.delete('/');
  console.log(atem.isOff ? 'Both are silent.' : 'Both answer again.');
});
