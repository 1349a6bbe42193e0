// Starts the stand-ins for everybody who has no such device: `npm run devices`.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { codeOf } from '../../../app/src/utils/errors.ts';
import { startAtem } from './atem.ts';
import { startCamera } from './camera.ts';
import { startPoolDesktop } from './poolDesktop.ts';
import { startPoolFront } from './poolFront.ts';
import { makeSampleMedia } from './sampleMedia.ts';
import { startTricaster } from './tricaster.ts';

const TRICASTER_PORT = 5952;
const MEDIA_SERVER_PORT = 5953;
const DESKTOP_PORT = 5954;

const home = mkdtempSync(join(tmpdir(), 'torva-devices-'));
const [pool, shares] = ['pool', 'shares'].map((name) => join(home, name));
process.once('exit', () => rmSync(home, { recursive: true }));
process.once('SIGINT', () => process.exit());
for (const folder of [pool!, join(shares!, '127.0.0.2/Media/Clips')]) makeSampleMedia(folder);

async function startPool() {
  const { token, serverPort } = await startPoolDesktop(join(home, 'desktop'), DESKTOP_PORT, pool!);
  return startPoolFront({ url: `http://127.0.0.1:${serverPort}`, token }, undefined, MEDIA_SERVER_PORT);
}

const [tricaster, atem, mediaServer, camera] = await Promise.all([
  startTricaster(undefined, TRICASTER_PORT),
  startAtem('127.0.0.3'),
  startPool(),
  startCamera(),
]).catch((error) => {
  if (codeOf(error) === 'EADDRINUSE') console.error('The devices run already.');
  else if (codeOf(error) !== 'EADDRNOTAVAIL') throw error;
  else {
    const aliases = [2, 3, 4].map((last) => `sudo ifconfig lo0 alias 127.0.0.${last}`);
    console.error(`This computer lacks three addresses: ${aliases.join('; ')}`);
  }
  process.exit(1);
});

console.log(`Two switchers run on this computer, and a second desktop that shares its pool. Add them under Connections:

  TriCaster          ${tricaster.url}
  Blackmagic ATEM    ${atem.address}
  Media Server       ${mediaServer.url}    Access token: ${mediaServer.token}

A camera films all the time. Choose it under Live input:

  NDI source         ${camera.name}

On Linux, Torva reaches the TriCaster's files when it starts with TORVA_TRICASTER_SHARES=${shares}

What they are told appears here. Enter lets them fall silent, and speak again; Ctrl-C ends them.
`);
tricaster.events.on('shortcut', (shortcut) => console.log(`TriCaster     ${shortcut}`));
atem.events.on('command', (command) => console.log(`ATEM          ${command}`));
mediaServer.events.on('request', (request) => console.log(`Media Server  ${request}`));

createInterface({ input: process.stdin }).on('line', () => {
  atem.isOff = !atem.isOff;
  for (const { instead } of [tricaster, mediaServer]) {
    if (atem.isOff) instead.set('/', () => {});
    else instead.delete('/');
  }
  console.log(atem.isOff ? 'All are silent.' : 'All answer again.');
});
