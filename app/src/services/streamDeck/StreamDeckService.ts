/*
 * Builds a profile archive for the Stream Deck software in memory. generateProfile looks up the
 * render token of the user, turns the table of keys into website actions whose addresses carry
 * that token, and loads the pictures; createZipArchive then packs manifests and pictures in a
 * fixed order. Nothing is written to disk or kept between calls. One table, KEYS, decides both the
 * actions and the images, so the two cannot drift apart.
 */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';
import { config } from '../../config/index.ts';
import type { UserRepository } from '../../repositories/UserRepository.ts';

const PROFILE_ASSET_DIR = join(config.paths.appSourceResources, 'StreamDeck');
const PAGE_ID = '8ce75b3e-8904-4097-b9d3-32461b76980c';
const PAGE_FOLDER = 'HJJLMFK90H09FEEJ6931MTKO1GZ';
/**
 * The Unix mode of a folder with the permissions 755, stored with each folder entry.
 */
const DIRECTORY = { mode: 0o040755 };

/**
 * The id becomes the name of the outermost folder in the archive, and the name goes into the main
 * manifest.
 */
const PROFILES = {
  local: { id: 'E5E8B739-9307-49F6-A076-715B35E15F65', name: 'Torva Local' },
  satellite: { id: '55AD427F-3B44-4FB5-836F-D2ADCCF95307', name: 'Torva Satellite Control' },
};
export type ProfileMode = keyof typeof PROFILES;

/**
 * The position is column and row, counted from zero. The image is a file name that serves twice:
 * in the resources folder and in the archive.
 */
interface Key {
  position: string;
  title: string;
  route: string;
  image: string;
}

/** PLAY and STOP both play the selected row in or out. */
const PROFILE_KEYS: Key[] = [
  { position: '0,0', title: 'PLAY', route: 'play', image: 'hero-play.png' },
  { position: '1,0', title: 'STOP', route: 'play', image: 'hero-stop.png' },
  { position: '2,0', title: 'PREV', route: 'previous', image: 'hero-up.png' },
  { position: '3,0', title: 'NEXT', route: 'next', image: 'hero-down.png' },
];
const LOGO_KEY: Key = { position: '2,1', title: '', route: 'brand', image: 'torva-logo.png' };
/**
 * The letters fill the third row from the left: v has index 3 and so gets position 3,2 and
 * letter-v.png.
 */
const BRAND_KEYS: Key[] = ['t', 'o', 'r', 'v', 'a'].map((letter, column) => ({
  position: `${column},2`,
  title: '',
  route: 'brand',
  image: `letter-${letter}.png`,
}));
const KEYS = [...PROFILE_KEYS, LOGO_KEY, ...BRAND_KEYS];

/** Writes profiles for the Stream Deck software; their keys open the server's control addresses. */
export class StreamDeckService {
  constructor(private readonly users: UserRepository) {}

  /**
   * The base address must not end in a slash, because the path added to it starts with one.
   */
  async generateProfile(userId: number, baseUrl: string, { mode }: { mode: ProfileMode }): Promise<Buffer> {
    const token = this.users.findById(userId)?.render_token;
    if (!token) throw new Error('User not found or missing render token');
    const { id, name } = PROFILES[mode];
    const mainManifest = {
      AppIdentifier: '*',
      Device: { Model: '20GAA9902', UUID: '' },
      Name: name,
      Pages: { Current: PAGE_ID, Pages: [PAGE_ID] },
      Version: '2.0',
    };
    // Positions become the property names of one object, so two keys with the same position would
    // leave only the later one.
    const actions = KEYS.map(({ position, title, route, image }) => {
      const url = `${baseUrl}/api/streamdeck/${route}?token=${encodeURIComponent(token)}`;
      return [position, this.createWebsiteAction(title, url, image)];
    });
    const pageManifest = { Controllers: [{ Actions: Object.fromEntries(actions), Type: 'Keypad' }] };
    // The files are read at the same time, but Promise.all returns them in the order of KEYS, and
    // the Map keeps that order for the archive. One file that cannot be read makes the whole
    // profile fail.
    const images = KEYS.map(async ({ image }) => [image, await readFile(join(PROFILE_ASSET_DIR, image))] as const);
    return this.createZipArchive(id, mainManifest, pageManifest, new Map(await Promise.all(images)));
  }

  /**
   * Each call draws a new ActionID, so two profiles for the same user are never identical. Without
   * an image the state has no Image property at all.
   */
  createWebsiteAction(title: string, url: string, image?: string): object {
    return {
      ActionID: randomUUID(),
      LinkedTitle: true,
      Name: 'Website',
      Settings: { openInBrowser: false, path: url },
      State: 0,
      States: [{ Title: title, ...(image && { Image: `Images/${image}` }) }],
      UUID: 'com.elgato.streamdeck.system.website',
    };
  }

  /** The Stream Deck software expects exactly these entries, in this order. */
  createZipArchive(
    profileId: string,
    mainManifest: object,
    pageManifest: object,
    images: Map<string, Buffer>,
  ): Promise<Buffer> {
    const profile = `${profileId}.sdProfile`;
    const page = `${profile}/Profiles/${PAGE_FOLDER}`;
    const zip = new ZipFile();
    const add = (path: string, content: Buffer) => zip.addBuffer(content, path, { compressionLevel: 6 });
    // Parents come before the folders inside them.
    for (const folder of [profile, `${profile}/Images`, `${profile}/Profiles`, page, `${page}/Images`]) {
      zip.addEmptyDirectory(`${folder}/`, DIRECTORY);
    }
    for (const [folder, manifest] of [
      [profile, mainManifest],
      [page, pageManifest],
    ] as const) {
      // The backup gets the same bytes as the manifest beside it.
      const text = Buffer.from(JSON.stringify(manifest));
      add(`${folder}/manifest.json`, text);
      add(`${folder}/manifest.json.bak`, text);
    }
    for (const [name, image] of images) add(`${page}/Images/${name}`, image);
    // Tells yazl that no more entries follow. Without it the output stream would not end, and the
    // returned promise would stay pending.
    zip.end();
    return buffer(zip.outputStream);
  }
}
