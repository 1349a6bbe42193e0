/*
 * Turns the XML of a TriCaster's media players into clips, one for each playlist entry with a file
 * name. The flat run of tags is cut into players, each player into its playlist, and that into
 * clips. Duplicates are kept, and the position in the id tells them apart.
 */
import type { MediaClip } from '../../../../shared/media.ts';
import { elementsIn, firstOf, type Tag, tagsIn } from '../../switchers/tricaster/tags.ts';
import { listedClip } from '../listedClip.ts';
import { basename, stableClipId } from '../mediaPaths.ts';

/** A clip as it stands in one of a TriCaster's media players. */
export type DdrClip = MediaClip & { source: 'ddr_playlist'; presetIndex: number; current: boolean };

/** Every clip of the media players, file by file as often as it stands there. */
export function parseDdrPlaylist(xml: string, connection: { id: number; name: string }): DdrClip[] {
  const players = [...elementsIn(tagsIn(xml), 'ddr1', 'ddr2', 'ddr3', 'ddr4', 'sound')];
  return players
    .filter(({ tag }) => tag.name !== 'sound')
    .flatMap(({ tag, content }) => clipsOf(tag, content, connection));
}

function clipsOf(player: Tag, content: Tag[], connection: { id: number; name: string }): DdrClip[] {
  // The first playlist of a player counts; a player without one has no clips.
  const [playlist] = elementsIn(content, 'playlist');
  if (!playlist) return [];
  const { preset_index, current_clip } = playlist.tag.attributes;
  // A missing or unreadable index becomes 0.
  const presetIndex = Number.parseInt(preset_index ?? '', 10) || 0;
  // Without the attribute this is -1, which matches no position, so no clip is current.
  const currentClip = Number.parseInt(current_clip ?? '-1', 10);
  const clips = playlist.content.filter((tag) => tag.name === 'clip' && !tag.isEnd && firstOf(tag, 'filename', 'path'));
  return clips.map((clip, index) => {
    const path = firstOf(clip, 'filename', 'path');
    // An empty alias also falls back to the file name.
    const alias = firstOf(clip, 'alias') || basename(path);
    // The id is made from player, preset, path and position, as in "ddr1:0:a.mov:2", so the same
    // file at position 3 gets a different text.
    return {
      ...listedClip(connection, path, index, { source: 'ddr_playlist', name: alias }),
      id: stableClipId(connection.id, `${player.name}:${presetIndex}:${path}:${index}`, index),
      ddr: player.name,
      ddrLabel: firstOf(player, 'custom_short_name') || player.name.toUpperCase(),
      presetIndex,
      current: index === currentClip,
      duration: durationOf(clip),
      frameRate: firstOf(clip, 'frame_rate'),
    };
  });
}

function durationOf({ attributes }: Tag): number | null {
  // An empty length is turned into NaN, because Number would make 0 of it. A written "0" stays a
  // length. With an empty clip_length and a file_length of "12.5" the result is 12.5.
  const lengths = [attributes.clip_length, attributes.file_length].map((length) => Number(length || Number.NaN));
  return lengths.find(Number.isFinite) ?? null;
}
