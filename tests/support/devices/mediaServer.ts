/*
 * Serves a folder over HTTP as the media pool of another desktop, to list, stream, upload and
 * delete. Each request to the pool first passes one handler that records it, lets a replacement
 * answer, and then asks for the token; only after that do the routes see it. The folder itself is
 * the only record of what exists and is read anew for each list, while a map beside it keeps the
 * ids that came with uploads. Callers watch and steer a running server through the object they get
 * back.
 */
import { EventEmitter, once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, parse } from 'node:path';
import express, { type RequestHandler } from 'express';
import multer from 'multer';
import { streamNdiAudio } from '../../../app/src/ndi/playback/NdiAudioTranscode.ts';
import { buildStableMediaId } from '../../../app/src/services/media/mediaId.ts';
import { inferMediaType } from '../../../app/src/services/media/mediaPaths.ts';
import { buildNdiTranscodeArgs } from '../../../app/src/services/media/ndiTranscodes.ts';
import { inside } from '../../../app/src/utils/paths.ts';
import { pipeFfmpeg, runFfmpeg } from '../../../app/src/utils/runFfmpeg.ts';

/**
 * Clips beyond this number are left out of the list without a word; folders aren't cut.
 */
const MOST_LISTED = 1200;

export interface MediaServerStandIn {
  url: string;
  token: string;
  /** Every request in the order it came, such as "GET /stream?path=a.mp4". */
  received: string[];
  /** Tells of each as "request". */
  events: EventEmitter<{ request: [string] }>;
  /** Answers in place of the server to addresses that hold this text, until the handler is deleted again. */
  instead: Map<string, RequestHandler>;
  close(): void;
}

/** Another desktop that shares a folder as its pool. */
export async function startMediaServer(folder: string, host = '127.0.0.4', port = 0): Promise<MediaServerStandIn> {
  const token = 'pool-token';
  // By path relative to the folder. A file that wasn't uploaded here has no entry, and gets an id
  // made from its path and size.
  const ids = new Map<string, string>();
  // The same object is returned at the end, so the handler below sees what a caller puts into
  // instead later on.
  const device: Pick<MediaServerStandIn, 'received' | 'events' | 'instead'> = {
    received: [],
    events: new EventEmitter(),
    instead: new Map(),
  };
  const app = express();
  const pool = express.Router();
  app.use('/api/media-server/pool', pool);

  // The order matters: a request is recorded even if it is refused, and a replacement also answers
  // requests that bring no token. Within the router the address lacks the mount path, so it reads
  // "/list".
  pool.use((request, response, next) => {
    const told = `${request.method} ${request.url}`;
    device.received.push(told);
    device.events.emit('request', told);
    // The first entry that fits wins, in the order they were set. With none, the empty array
    // leaves replaced undefined.
    const [, replaced] = [...device.instead].find(([part]) => request.url.includes(part)) ?? [];
    if (replaced) return replaced(request, response, next);
    if (request.headers.authorization === `Bearer ${token}`) return next();
    response.status(401).json({ error: 'Invalid or missing media server token' });
  });

  pool.get('/list', (_request, response) => {
    // With the folder /tmp/pool, /tmp/pool/Harbour/Ferry.mxf becomes Harbour/Ferry.mxf. The cut
    // counts characters, so the folder must come without a slash at its end.
    const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).map((entry) => ({
      path: join(entry.parentPath, entry.name).slice(folder.length + 1),
      isFile: entry.isFile(),
    }));
    const clips = entries
      .filter(({ isFile }) => isFile)
      .map(({ path }) => {
        const { size } = statSync(join(folder, path));
        const mediaId = ids.get(path) ?? buildStableMediaId({ path, size });
        // dirname gives "." for a file at the top, where the list has an empty folder name.
        const virtualFolder = dirname(path) === '.' ? '' : dirname(path);
        return {
          path,
          filename: path,
          name: parse(path).base,
          size,
          type: inferMediaType(path),
          virtualFolder,
          mediaId,
        };
      });
    const folders = entries.filter(({ isFile }) => !isFile).map(({ path }) => path);
    response.json({ success: true, clips: clips.slice(0, MOST_LISTED), folders });
  });

  pool.get('/stream', async (request, response) => {
    const { path = '', audio, ndi, preserveAlpha, prepare } = request.query as Record<string, string>;
    const file = inside(folder, path);
    if (!file) return void response.status(403).json({ error: 'Media path is outside the shared pool' });
    if (!existsSync(file)) return void response.status(404).json({ error: 'Shared media file is unavailable' });
    // Express sends HEAD requests to this route too. They get the size of the stored file, before
    // any conversion could begin.
    if (request.method === 'HEAD') return void response.set('Content-Length', String(statSync(file).size)).end();
    if (audio) {
      response.type('audio/x-matroska').set('X-Torva-NDI-Audio-Only', 'matroska-remux');
      await streamNdiAudio(response, file, 'stand-in');
    } else if (ndi && preserveAlpha && prepare) {
      // Only the answer is given here. The conversion itself runs during the request that streams
      // the file. With ndi but without preserveAlpha, the file goes out as it is.
      response.set('X-Torva-NDI-Alpha-Cache', 'built').json({ success: true, prepared: true, cacheHit: false });
    } else if (ndi && preserveAlpha) {
      response.type('video/webm').set('X-Torva-NDI-Transcoded', 'vp9-alpha-progressive-cache');
      await pipeFfmpeg(runFfmpeg(buildNdiTranscodeArgs(file, true), { purpose: 'stand-in' }), response);
    } else response.sendFile(file, { etag: false, lastModified: false, dotfiles: 'allow' });
  });

  pool.delete('/media', express.json(), (request, response) => {
    const file = inside(folder, request.body.path);
    if (!file || !existsSync(file)) return void response.status(404).json({ error: 'Media file not found' });
    rmSync(file);
    response.json({ success: true, deletedFile: true, path: request.body.path });
  });

  pool.post('/folders', express.json(), (request, response) => {
    mkdirSync(join(folder, request.body.folder), { recursive: true });
    response.status(201).json({ success: true, folder: request.body.folder });
  });

  // Uploads land here under names of multer's own and are then renamed into the pool, which works
  // only within one file system. The charset keeps file names intact that go beyond Latin-1.
  const staging = multer({ dest: join(tmpdir(), 'torva-media-server'), defParamCharset: 'utf8' });
  pool.post('/upload', staging.array('files'), (request, response) => {
    const { folder: collection, tags, mediaId } = request.body;
    // Each file is moved before the next one looks for a free name, so two of the same name in one
    // upload don't overwrite each other. All of them get the one mediaId of the request.
    const items = (request.files as Express.Multer.File[]).map((file) => {
      const path = freePath(folder, collection, file.originalname);
      mkdirSync(dirname(join(folder, path)), { recursive: true });
      renameSync(file.path, join(folder, path));
      ids.set(path, mediaId);
      return { path, name: parse(path).base, mediaId, registered: true };
    });
    response.status(201).json({ success: true, folder: collection, tags: JSON.parse(tags), items });
  });

  const server = app.listen(port, host);
  await once(server, 'listening');
  const url = `http://${host}:${(server.address() as AddressInfo).port}`;
  // Closing the server only stops new connections; streams still under way would keep it open, so
  // they are cut as well.
  const close = () => {
    server.close();
    server.closeAllConnections();
  };
  return Object.assign(device, { url, token, close });
}

/**
 * If Harbour/Ferry.mxf exists, the next is Harbour/Ferry-2.mxf, then Harbour/Ferry-3.mxf. The path
 * returned is relative to the folder, as the list and the ids have it.
 */
function freePath(folder: string, collection: string, sent: string): string {
  const { name, ext } = parse(sent);
  for (let number = 1; ; number += 1) {
    const path = join(collection, number === 1 ? sent : `${name}-${number}${ext}`);
    if (!existsSync(join(folder, path))) return path;
  }
}
