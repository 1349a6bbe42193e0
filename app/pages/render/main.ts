import type { GraphicFont } from '../../shared/graphicPage.ts';
import type { RenderBackground } from '../../shared/hubEvents.ts';
import type { ClipEnd } from '../../shared/media.ts';
import {
  AIR,
  type AirReport,
  type AirTrouble,
  type GraphicCommand,
  type PictureReport,
} from '../../shared/protocol.ts';
import { type HubSocket, openSocket, withoutPictures } from '../shared/socket.ts';
import { steady } from '../shared/steady.ts';
import { readAddress } from './address.ts';
import { showBackground } from './background.ts';
import type { GraphicFilm } from './film/GraphicFilm.ts';
import { Clips } from './media/Clips.ts';
import { watchPicture } from './picture.ts';
import { report } from './report.ts';
import { Stage } from './Stage.ts';
import { showTestPattern } from './testPattern.ts';
import { showWebPage } from './webPage.ts';

/** A graphic that gets ready any later comes when nobody expects it; and no way out takes as long. */
const GRAPHIC_PATIENCE_MS = 10_000;

const address = readAddress(location, document.documentElement.dataset.output === '2' ? 2 : 1);
const plane = (id: string) => document.getElementById(id)!;
/** Pictures of an output inside a controller tell nothing. */
const server = () => (address.preview ? null : socket);
const tellEnded = (itemId: string, ago?: number) => server()?.emit('item:auto-stop', { itemId, ago });
const stage = new Stage({
  layer: plane('graphics'),
  patience: address.headless ? 'film' : GRAPHIC_PATIENCE_MS,
  onEnded: tellEnded,
  onTrouble: tellTrouble,
});
let film: GraphicFilm | undefined;
const clips = new Clips(plane('media'), address, {
  onBegun: (clip) => server()?.emit('air:began', clip),
  onUnseen: (itemId) => server()?.emit('air:unseen', itemId),
  onEnded: tellEnded,
  onMissed: () => tellAir('air:shown'),
  onTrouble: tellTrouble,
});
const socket = address.headless ? null : connect();
// Web pages come from the desktop on this computer; from anywhere else they would only be refused.
const isAtTheDesktop = ['localhost', '127.0.0.1', '[::1]'].includes(location.hostname);
if (isAtTheDesktop && !address.headless) showWebPage(plane('graphics'), address.output);

function tellTrouble(row: string, trouble: string, more: Pick<AirTrouble, 'isLate' | 'isOver'> = {}): void {
  if (film) film.trouble ??= trouble;
  server()?.emit('template:size', { itemId: AIR, row, trouble, ...more });
}

/** Anybody may have written a command: one that can't be read breaks neither this page nor the controller around it. */
function handleUpdate(command: GraphicCommand): void {
  try {
    if (command.ndiVideo) clips.handle(command.ndiVideo, command.itemId);
    else if (command.template) stage.handle(command);
  } catch (error) {
    tellEnded(command.itemId);
    tellTrouble(command.itemId, `could not be shown: ${(error as Error).message}`);
  }
}

function clear(): void {
  stage.clear();
  clips.clear();
}

function connect() {
  const { token, preview, output, ndi: isPainted } = address;
  const channel = openSocket({ ...(token && { renderToken: token }), ...(!preview && { output, isPainted }) });
  channel.on('update', handleUpdate);
  channel.on(`update:render${address.output}`, handleUpdate);
  channel.on('clear:all', clear);
  if (!preview) tellOfPicture(channel);
  // What was changed before this page heard of changes, or while the server was away.
  channel.on('connect', readSettings);
  channel.on('render:reload', () => location.reload());
  channel.on('colors:change', ({ colors, enabled }) => stage.wear({ colors: enabled && colors ? colors : null }));
  channel.on('font:change', (font) => stage.wear({ font }));
  channel.on('news-suite-package:change', ({ colours, playlistId }) => stage.wearPalette(playlistId ?? null, colours));
  channel.on('render-background:change', ({ mode, scope }) => {
    // A page without a token hears the team's changes too, and is not the team's.
    if (address.token || scope === 'individual') putBackground(mode);
  });
  clearWithTeam(channel);
  return channel;
}

/**
 * A team that goes off the air can't reach its pages any more, so nothing may stay on them. What a page is greeted with
 * says nothing: a service that has just begun doesn't know its teams yet.
 */
function clearWithTeam(channel: HubSocket): void {
  let isGreeting = false;
  channel.on('connect', () => {
    isGreeting = true;
  });
  channel.on('broadcast:status', ({ active }) => {
    if (address.token && !active && !isGreeting) clear();
    isGreeting = false;
  });
}

/** The server goes by what the pages of an output tell of it, and brings them up to date. */
function tellAir(event: 'air:shown' | 'template:size'): void {
  const graphics = [...clips.onAir(), ...stage.onAir()];
  tell(event, { itemId: AIR, output: address.output, now: steady(), graphics });
}

function tell(event: 'air:shown' | 'template:size', news: AirReport | PictureReport): void {
  if (server()?.connected) socket!.emit(event, withoutPictures(news));
}

function tellOfPicture(channel: HubSocket): void {
  const tellPicture = watchPicture(address, (picture) => tell('template:size', picture));
  for (const event of ['connect', 'air:ask'] as const) channel.on(event, () => tellAir('air:shown'));
  channel.on('connect', tellPicture);
  channel.on('template:size', (news) => {
    if (!('asks' in news)) return;
    if (news.itemId === AIR) tellAir('template:size');
    tellPicture();
  });
}

function putBackground(chosen: RenderBackground): void {
  const shown = showBackground(plane('background'), address.output, chosen);
  shown
    .then(() => clips.placeFilm())
    .catch((error: Error) =>
      report({
        level: 'warning',
        code: 'BACKGROUND_CAMERA_FAILED',
        title: 'The background camera could not be shown',
        message: error.message,
        suggestion: 'Check that the camera is connected and not used by another program.',
      }),
    );
}

interface RenderSettings {
  font?: GraphicFont;
  mode?: RenderBackground;
}

async function readSetting(name: 'font' | 'render-background'): Promise<RenderSettings> {
  const path = address.token ? `render-settings/${name}/${encodeURIComponent(address.token)}` : `settings/${name}`;
  const answer = await fetch(`/api/${path}`);
  return answer.ok ? answer.json() : {};
}

async function loadSettings(): Promise<void> {
  const { font } = await readSetting('font');
  if (font) stage.wear({ font });
  if (address.headless) return;
  const { mode } = await readSetting('render-background');
  if (mode) putBackground(mode);
}

async function readSettings(): Promise<void> {
  await loadSettings().catch((error) => console.warn('[Render] Settings not loaded:', error));
}

function fit(): void {
  document.body.style.setProperty('--fit', String(Math.min(innerWidth / 1920, innerHeight / 1080)));
}

addEventListener('resize', fit);
fit();
document.documentElement.classList.toggle('watched', address.watched);

/** What the engine and the exporter call in this page. */
Object.assign(window, {
  __torvaHandleUpdate: handleUpdate,
  __torvaWaitForItemStable: (itemId: string) => stage.whenStable(itemId),
  __torvaSetTestPattern: showTestPattern,
  __torvaStartNdiVideo: (itemId: string) => clips.start(itemId),
  __torvaSetNdiVideoLocalAudio: (itemId: string, enabled: boolean) => clips.setSound(itemId, enabled),
  __torvaFadeOutNdiVideoAudio: (itemId: string, ms: number) => clips.fadeOut(itemId, ms),
  __torvaTellTrouble: tellTrouble,
  __torvaRemoveNdiVideo: (itemId: string, why?: ClipEnd) => clips.leave(itemId, why),
});

await readSettings();
if (address.headless) film = new (await import('./film/GraphicFilm.ts')).GraphicFilm();
Object.assign(window, { __torvaFilm: film, __torvaReady: true });
