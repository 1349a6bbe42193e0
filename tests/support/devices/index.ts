// Starts the stand-ins for everybody who has no such device: `npm run devices`.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { codeOf } from '../../../app/src/utils/errors.ts';
import { startAtem } from './atem.ts';
import { startCamera } from './camera.ts';
import { startChatProvider } from './chatProvider.ts';
import { answerAsReader, describeMail, refuseSomeReaders } from './mailReader.ts';
import { startMailServer } from './mailServer.ts';
import { startMusicPlayer } from './musicPlayer.ts';
import { startPoolDesktop } from './poolDesktop.ts';
import { startPoolFront } from './poolFront.ts';
import { startRecordLibrary } from './recordLibrary.ts';
import { makeSampleMedia } from './sampleMedia.ts';
import { startTricaster } from './tricaster.ts';

/**
 * Fixed ports, so that what was entered under Connections still holds after a restart. A second
 * run fails on them with EADDRINUSE.
 */
const TRICASTER_PORT = 5952;
const MEDIA_SERVER_PORT = 5953;
const DESKTOP_PORT = 5954;
const LIBRARY_PORTS: [number, number] = [5955, 5956];
const CHAT_PORT = 5957;
const MAIL_PORTS: [number, number] = [5958, 5959];

/**
 * A new folder for each run holds all that is written here, so that one removal at the end is
 * enough.
 */
const home = mkdtempSync(join(tmpdir(), 'torva-devices-'));
const [pool, shares] = ['pool', 'shares'].map((name) => join(home, name));
// Nothing asynchronous finishes in an exit handler, hence the synchronous removal. It also runs
// when the start fails below and calls process.exit.
process.once('exit', () => rmSync(home, { recursive: true }));
// A signal on its own would end the process without the "exit" event, and the folder would stay
// behind.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit());
// The samples are there before anything starts, because the second desktop and the library are
// given paths in the pool.
for (const folder of [pool!, join(shares!, '127.0.0.2/Media/Clips')]) makeSampleMedia(folder);

/**
 * The desktop comes first: its port and token are needed by the pool front, and the music player
 * gets its address too.
 */
async function startSecondDesktop() {
  const { token, serverPort } = await startPoolDesktop(join(home, 'desktop'), DESKTOP_PORT, pool!);
  const url = `http://127.0.0.1:${serverPort}`;
  const musicPlayer = await startMusicPlayer(url);
  return { mediaServer: await startPoolFront({ url, token }, undefined, MEDIA_SERVER_PORT), musicPlayer };
}

async function startLibrary() {
  const library = await startRecordLibrary(undefined, LIBRARY_PORTS);
  const clips = [
    { path: 'Opening.mp4' },
    { path: 'Opening.mp4', title: 'Opening, only its middle', start: 3, end: 8 },
    { path: 'Harbour/Ferry.mxf', tags: ['harbour'] },
    { path: 'Harbour/Badge.mov' },
    { path: 'Sound/Horn.wav', tags: ['harbour'] },
  ];
  // The path comes after the spread, so that the absolute one in the pool replaces the relative
  // one. Opening.mp4 is added twice, the second time as a part of the same file, from 3 to 8.
  for (const clip of clips) library.records.addAsset({ ...clip, path: join(pool!, clip.path) });
  return library;
}

/**
 * They start side by side, and the results come in the order of this list, whichever is ready
 * first. One failure rejects the whole while others may be running already, so the handler ends
 * the process itself.
 */
const [tricaster, atem, { mediaServer, musicPlayer }, camera, library, chat, mail] = await Promise.all([
  startTricaster(undefined, TRICASTER_PORT),
  startAtem('127.0.0.3'),
  startSecondDesktop(),
  startCamera(),
  startLibrary(),
  startChatProvider(CHAT_PORT),
  startMailServer(MAIL_PORTS),
]).catch((error) => {
  if (codeOf(error) === 'EADDRINUSE') console.error('The devices run already.');
  else if (codeOf(error) !== 'EADDRNOTAVAIL') throw error;
  else {
    const aliases = [2, 3, 4].map((last) => `sudo ifconfig lo0 alias 127.0.0.${last}`);
    console.error(`This computer lacks three addresses: ${aliases.join('; ')}`);
  }
  process.exit(1);
});

// This works after the start as well, because the mail server looks up its refusal for each
// recipient anew.
answerAsReader(mail);
refuseSomeReaders(mail);

const [main, second] = library.addresses;
console.log(`Two switchers run on this computer, a second desktop that shares its pool, and a record library. Add them under
Connections:

  TriCaster          ${tricaster.url}
  Blackmagic ATEM    ${atem.address}
  Media Server       ${mediaServer.url}    Access token: ${mediaServer.token}

  Record library     ${main.url}    User name: ${library.username}    Password: ${library.password}
                     ${main.fingerprint}
    second address   ${second.url}
                     ${second.fingerprint}

A camera films all the time. Choose it under Live input, which the controller has in its own window only:

  NDI source         ${camera.name}

The second desktop plays music as well. Add it in the music player, and pair with it:

  Music player       ${musicPlayer.address}

The designer's assistant answers from here. Choose "Own server" under its Provider:

  Address            ${chat.url}

It builds a lower third in an empty graphic, and moves what is there. It goes wrong once when it reads "wrong", always
when it reads "never", and takes its time for "busy" and "slow".

Mail goes nowhere from here, but somebody reads and answers it. Add a sender at the mail desk, without TLS:

  Email address      ${mail.email}
  Outgoing / SMTP    127.0.0.1    Port: ${mail.smtpPort}    Password: ${mail.password}
  Incoming / IMAP    127.0.0.1    Port: ${mail.imapPort}    Password: ${mail.password}

Readers called nobody@…, later@… and limit@… are refused, as providers do it; two in a row of the last ones pause a
broadcast.

On Linux, Torva reaches the TriCaster's files when it starts with TORVA_TRICASTER_SHARES=${shares}

What they are told appears here. Enter lets them fall silent, and speak again; Ctrl-C ends them.
`);
// Attached after the text above is printed, so what the devices were told while starting doesn't
// appear among it.
tricaster.events.on('shortcut', (shortcut) => console.log(`TriCaster     ${shortcut}`));
atem.events.on('command', (command) => console.log(`ATEM          ${command}`));
mediaServer.events.on('request', (request) => console.log(`Media Server  ${request}`));
musicPlayer.events.on('told', (what) => console.log(`Music player  ${what}`));
chat.events.on('request', (request) => console.log(`Assistant     ${request}`));
mail.events.on('sent', (sent) => console.log(`Mail          ${describeMail(sent)}`));
library.events.on('request', (request) => console.log(`Record lib.   ${request}`));

createInterface({ input: process.stdin }).on('line', () => {
  // The switcher's state decides, and the others copy it, so that one Enter can't leave them in
  // different states.
  atem.isOff = !atem.isOff;
  camera.isOff = atem.isOff;
  for (const { instead } of [tricaster, mediaServer]) {
    // A handler that does nothing leaves the request open: the client waits, as with a device that
    // hangs, and isn't refused. Deleting the entry lets later requests through again.
    if (atem.isOff) instead.set('/', () => {});
    else instead.delete('/');
  }
  for (const address of library.addresses) address.isSilent = atem.isOff;
  console.log(atem.isOff ? 'All are silent.' : 'All answer again.');
});
