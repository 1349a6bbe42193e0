/*
 * Runs the updater against a local HTTPS server whose answers each test sets by path, with shell
 * scripts in place of real installers. A script that runs writes its arguments to a marker file,
 * which shows whether and how it was started. The tests share the server, the published answers,
 * the marker and one temporary folder, so they depend on running in order and on the marker being
 * removed after use. The macOS test runs the updater in a process of its own, because the swap
 * begins only when that process has ended.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import https, { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { promisify } from 'node:util';
import type { DesktopUpdateState } from '../../../shared/updates.ts';
import { drawTlsIdentity } from '../ownService/certificate.ts';
import { DesktopUpdater } from './DesktopUpdater.ts';
import { compareVersions, platformKey, resolveUpdateAsset } from './releases.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-updates-'));
const marker = join(folder, 'installer-ran');
/**
 * Serves as the download and as the program: the updater saves it as an executable file, and
 * running it records its arguments.
 */
const installer = `#!/bin/sh\necho "$@" > '${marker}'\n`;
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
const { certificate, key } = drawTlsIdentity();
/** What the website publishes; a number is a status, `to` a redirect. */
const published = new Map<string, string | number | { to: string }>();
const website = createServer({ cert: certificate, key }, (request, response) => {
  // The query is cut off because the manifest request carries a changing timestamp; a path with no
  // entry answers 404.
  const answer = published.get(request.url!.split('?')[0]!) ?? 404;
  if (typeof answer === 'string') response.end(answer);
  else if (typeof answer === 'number') response.writeHead(answer).end();
  else response.writeHead(302, { Location: answer.to }).end();
});
let base: string;

before(async () => {
  await once(website.listen(0, '127.0.0.1'), 'listening');
  base = `https://localhost:${(website.address() as AddressInfo).port}`;
  // The certificate is drawn for this run, so requests from this process would fail unless the
  // global agent accepts it as an authority.
  https.globalAgent.options.ca = certificate;
});
after(() => {
  website.close();
  website.closeAllConnections();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The same asset stands under all three keys, because the updater picks the macOS key by the
 * processor the tests run on.
 */
function publish(asset: object, version = '1.1.0') {
  published.set(
    '/downloads/latest.json',
    JSON.stringify({ version, assets: { 'win-x64': asset, 'mac-arm64': asset, 'mac-x64': asset } }),
  );
}

/**
 * The quits promise settles when the updater calls quit, so a test can wait for the end without
 * ending its own process.
 */
function newUpdater(options: { baseUrl?: string; platform?: NodeJS.Platform; isPackaged?: boolean } = {}) {
  const { baseUrl = base, platform = 'win32', isPackaged = true } = options;
  const states: DesktopUpdateState[] = [];
  let quit = () => {};
  const quits = new Promise<void>((resolve) => {
    quit = resolve;
  });
  const updater = new DesktopUpdater({
    app: { version: '1.0.0', isPackaged, executable: process.execPath, quit },
    emit: (state) => states.push(state),
    baseUrl,
    platform,
  });
  return { updater, states, quits };
}

/**
 * An empty file doesn't count, because the shell creates the marker before echo has written to it.
 */
async function written(file: string): Promise<void> {
  while (!existsSync(file) || !readFileSync(file, 'utf8')) await new Promise((resolve) => setTimeout(resolve, 20));
}

test('versions are compared by number, then by label', () => {
  // Labels compare as text: rc.10 sorts before rc.9 because the character 1 comes before 9. What
  // follows a plus sign is ignored, and a text that is no version gives 0.
  const cases: [string, string, number][] = [
    ['v1.2', '1.2.0', 0],
    ['1.10.0', '1.9.9', 1],
    ['1.0.74-beta', '1.0.74', -1],
    ['1.0.74+5', '1.0.74', 0],
    ['1.0.0-rc.10', '1.0.0-rc.9', -1],
    ['soon', '1.0.0', 0],
  ];
  for (const [one, other, order] of cases) assert.equal(compareVersions(one, other), order, `${one} and ${other}`);
});

test('a release names one installer for each kind of computer', () => {
  assert.deepEqual(
    [platformKey('darwin', 'arm64'), platformKey('win32', 'arm64'), platformKey('linux')],
    ['mac-arm64', 'win-x64', null],
  );
  // Only the last part of the file name survives, here "a b.exe", and the digest is trimmed and
  // lowercased before it is accepted.
  const assets = { 'win-x64': { file: 'old/../a b.exe', sha256: ` ${'AB'.repeat(32)} ` }, 'mac-x64': { size: 5 } };
  const asset = resolveUpdateAsset({ version: '2', assets }, 'https://torva.example/site', 'win-x64');
  // The default path starts with a slash, so it replaces the /site part of the base.
  assert.equal(asset?.url, 'https://torva.example/downloads/a%20b.exe');
  assert.deepEqual([asset?.sha256, asset?.version], ['ab'.repeat(32), '2']);
  assert.equal(resolveUpdateAsset({ assets }, 'https://torva.example', 'mac-x64'), null);
});

test('a newer installer is fetched through redirects, checked and started; then the app quits', async () => {
  published.set('/downloads/Setup.exe', { to: '/elsewhere/Setup.exe' }).set('/elsewhere/Setup.exe', installer);
  publish({ file: 'Setup.exe', sha256: sha256(installer), size: installer.length });
  const { updater, states, quits } = newUpdater();
  assert.equal((await updater.downloadAndInstall()).status, 'restarting');
  await quits;
  // Repeated statuses from the progress reports collapse in the set, which keeps the order of
  // first appearance.
  assert.deepEqual(
    [...new Set(states.map(({ status }) => status))],
    ['checking', 'available', 'downloading', 'installing', 'restarting'],
  );
  await written(marker);
  assert.equal(readFileSync(marker, 'utf8'), '/S --force-run\n');
  rmSync(marker);
});

test('whatever is wrong with a release, the operator reads it and no installer runs', async () => {
  const good = { file: 'Setup.exe', sha256: sha256(installer) };
  // Each case changes what the ones before it left published, so their order matters. The
  // installer itself is still served from the previous test, which lets the digest cases get as
  // far as the comparison.
  const cases: [string, () => void, RegExp, Parameters<typeof newUpdater>[0]?][] = [
    ['another file', () => publish({ ...good, sha256: sha256('other') }), /^Update failed: Checksum mismatch/],
    ['no digest', () => publish({ file: 'Setup.exe' }), /^Update failed: Checksum mismatch/],
    ['no file', () => publish({}), /No download for this platform is published yet/],
    ['a lost installer', () => publish({ ...good, file: 'gone.exe' }), /^Update failed: Server answered HTTP 404/],
    ['a circle', () => published.set('/downloads/latest.json', { to: '/downloads/latest.json' }), /Too many redirects/],
    [
      'no release',
      () => published.delete('/downloads/latest.json'),
      /^No update information is published on localhost/,
    ],
    ['no TLS', () => publish(good), /HTTPS only/, { baseUrl: 'http://localhost:1' }],
    ['a way out of TLS', () => published.set('/downloads/latest.json', { to: 'http://localhost:1/' }), /HTTPS only/],
    ['sources', () => publish(good), /^Updates can only be installed from the packaged app/, { isPackaged: false }],
    ['Linux', () => publish(good), /only available on macOS and Windows/, { platform: 'linux' }],
  ];
  for (const [what, prepare, message, options] of cases) {
    prepare();
    const { error } = await newUpdater(options).updater.downloadAndInstall();
    assert.match(String(error), message, what);
  }
  // One look at the end covers all cases, as the previous test removed its marker.
  assert.equal(existsSync(marker), false);
});

test('on macOS the new app takes the place of the old one once that has ended', async () => {
  const applications = join(folder, 'Applications');
  // The apostrophe shows that the bundle path reaches the swap script as an argument and is not
  // pasted into its text.
  const bundle = join(applications, "Torva's.app");
  const tools = join(folder, 'tools');
  for (const path of [join(bundle, 'Contents/MacOS'), tools, join(folder, 'tmp')]) mkdirSync(path, { recursive: true });
  writeFileSync(join(bundle, 'version'), 'old');
  // These stand in for the macOS tools by coming first in PATH. In the attach call $2 is the disk
  // image and $7 the mount point, so the fake mount is a folder with an app whose version file
  // holds the downloaded text.
  const scripts = {
    hdiutil: '[ "$1" = detach ] && exec rm -rf "$2/Torva.app"\nmkdir "$7/Torva.app" && cp "$2" "$7/Torva.app/version"',
    ditto: 'cp -r "$1" "$2"',
    xattr: 'exit 0',
    open: `echo "$1" > '${marker}'`,
  };
  for (const [name, lines] of Object.entries(scripts)) {
    writeFileSync(join(tools, name), `#!/bin/sh\n${lines}\n`);
    chmodSync(join(tools, name), 0o755);
  }
  // The child process doesn't share this one's global agent, so it gets the certificate through a
  // file named in its environment.
  writeFileSync(join(folder, 'ca.pem'), certificate);
  published.set('/downloads/Torva.dmg', 'new');
  publish({ file: 'Torva.dmg', sha256: sha256('new') });

  // Quitting really exits here, which ends the wait in the swap script. The printed error is empty
  // when the installation went through.
  const program = `
    const { DesktopUpdater } = await import(${JSON.stringify(new URL('./DesktopUpdater.ts', import.meta.url).href)});
    const app = { version: '1.0.0', isPackaged: true, quit: () => process.exit() };
    app.executable = ${JSON.stringify(join(bundle, 'Contents/MacOS/Torva'))};
    const updater = new DesktopUpdater({ app, emit() {}, baseUrl: '${base}', platform: 'darwin' });
    console.log((await updater.downloadAndInstall()).error);`;
  const { stdout } = await promisify(execFile)(
    process.execPath,
    ['--import', 'tsx', '--input-type=module', '-e', program],
    {
      env: {
        ...process.env,
        PATH: `${tools}:${process.env.PATH}`,
        TMPDIR: join(folder, 'tmp'),
        NODE_EXTRA_CA_CERTS: join(folder, 'ca.pem'),
      },
    },
  );
  assert.equal(stdout.trim(), '');
  // Opening the app is the script's last step, so once the marker is written the swap and the
  // cleanup are over.
  await written(marker);
  assert.equal(readFileSync(join(bundle, 'version'), 'utf8'), 'new');
  // A leftover .old bundle or a staged .update one would show up in this list.
  assert.deepEqual(readdirSync(applications), ["Torva's.app"]);
  assert.deepEqual(
    readdirSync(join(folder, 'tmp')).filter((name) => name.startsWith('torva-')),
    [],
  );
});
