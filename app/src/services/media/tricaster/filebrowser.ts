/*
 * Turns the file tags of a TriCaster's XML into media clips. Tags without a path, files of no
 * known type and those on excluded shares are left out, and paths that differ in case alone become
 * one clip.
 */
import type { MediaClip } from '../../../../shared/media.ts';
import { firstOf, type Tag, tagsIn } from '../../switchers/tricaster/tags.ts';
import { listedClip } from '../listedClip.ts';
import { basename } from '../mediaPaths.ts';
import { resolveMediaShare } from './mediaShares.ts';

/**
 * The order is the preference: the first of these with a positive number becomes the duration.
 */
const LENGTHS = ['duration', 'file_length', 'clip_length', 'length', 'total_time', 'time'];

/** What a clip's list needs of its TriCaster. */
export interface ClipOwner {
  id: number;
  name: string;
  target_ddr: string | null;
}

/**
 * Without a target player, or with an empty one, clips go to ddr1, labelled DDR1.
 */
export const fromTricaster = ({ target_ddr }: ClipOwner) => {
  const ddr = target_ddr || 'ddr1';
  return { sourceType: 'tricaster', source: 'filebrowser', ddr, ddrLabel: ddr.toUpperCase() };
};

/** The files that a TriCaster tells of, except those on the given shares. It may still tell of deleted ones. */
export function parseFilebrowser(xml: string, owner: ClipOwner, except: string[] = []): MediaClip[] {
  const files = tagsIn(xml).filter((tag) => tag.name === 'file' && !tag.isEnd && nameOf(tag));
  const clips = new Map<string, MediaClip>();
  for (const [index, tag] of files.entries()) {
    const clip = clipOf(tag, index, owner);
    // A path on no known share gets an empty name, which a list of real share names doesn't
    // exclude.
    const { share = '' } = resolveMediaShare(clip.path) ?? {};
    const key = clip.path.toLowerCase();
    // The first of several spellings wins: after "D:\A.mov", "d:\a.mov" is dropped.
    if (clip.type !== 'media' && !except.includes(share) && !clips.has(key)) clips.set(key, clip);
  }
  return [...clips.values()];
}

const pathOf = (tag: Tag) => firstOf(tag, 'path', 'filename');
/**
 * Empty when the tag has no path, which is how parseFilebrowser filters such tags out.
 */
const nameOf = (tag: Tag) => pathOf(tag) && (firstOf(tag, 'name') || basename(pathOf(tag)));

function clipOf(tag: Tag, index: number, owner: ClipOwner): MediaClip {
  // A missing attribute becomes NaN and an empty one 0, and the search below passes over both. A
  // duration of "0" with a file_length of "12.5" gives 12.5.
  const lengths = LENGTHS.map((length) => Number(tag.attributes[length]));
  return listedClip(owner, pathOf(tag), index, {
    ...fromTricaster(owner),
    name: nameOf(tag),
    duration: lengths.find((length) => length > 0 && Number.isFinite(length)) ?? null,
    frameRate: firstOf(tag, 'frame_rate', 'framerate'),
  });
}
