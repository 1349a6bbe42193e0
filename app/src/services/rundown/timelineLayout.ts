/*
 * Computes where the rows of a timeline group start, in seconds. Both layouts first find the end
 * of what stands already and then place the joining rows behind it, one after the other. They
 * change the members' data in place and store nothing. Graphics and clips differ in how long a row
 * takes and in whether neighbours overlap.
 */
import { CLIP_TEMPLATE, DEFAULT_SECONDS, INFO_TEMPLATE } from '../../../shared/rundown.ts';
import { leadingNumber } from '../../utils/looseValues.ts';
import { isAudioMediaRow, type RowData } from './playlistItem.ts';

/** A row of a timeline group while the group is laid out. */
export interface Member {
  id: number;
  item_id: number;
  template: string | null;
  duration: unknown;
  data: RowData;
  /**
   * True for a row that is just entering the group: only such rows get a new start.
   */
  joins: boolean;
}

export const DEFAULT_GROUP_SECONDS = 10;
const IN_AND_OUT_SECONDS = 4;
const VIDEO_BUCKET_CLIP_OVERLAP_SECONDS = 0.75;
const SHORTEST_SECONDS = 0.05;

const atLeastZero = (value: number) => Math.max(0, value);
const numberOr = (fallback: number, value: unknown) => {
  const number = leadingNumber(value);
  // Only an unreadable value takes the fallback; a 0 is kept.
  return Number.isNaN(number) ? fallback : number;
};
const startOf = (member: Member) => atLeastZero(numberOr(0, member.data.startOffset));

/** Seconds that a graphic needs on the timeline, its way in and out included; none for a held one. */
export function estimatedSeconds({ template, duration }: { template: string | null; duration: unknown }): number {
  const seconds = numberOr(DEFAULT_SECONDS, duration);
  if (seconds === 0) return 0;
  return template === INFO_TEMPLATE ? seconds : seconds + IN_AND_OUT_SECONDS;
}

export function isVideoGroup(members: Member[]): boolean {
  // The length check matters, since every() is true for an empty list.
  return members.length > 0 && members.every((member) => member.template === CLIP_TEMPLATE);
}

/** Graphics follow each other behind those that stand already. */
export function layOutGraphics(members: Member[], joining: Member[]): void {
  let free = 0;
  for (const member of members) {
    // A graphic that starts at 5 with a duration of 6 takes 6 + 4 seconds, so the next one starts
    // at 15.
    if (!member.joins) free = Math.max(free, startOf(member) + estimatedSeconds(member));
  }
  for (const member of joining) {
    delete member.data.bucketType;
    member.data.startOffset = free;
    free += estimatedSeconds(member);
  }
}

/** Clips follow each other, with a short overlap for the transition where no sound is among them. */
export function layOutClips(members: Member[], minimumStart: number): void {
  const videoOnly = !members.some(isAudioMediaRow);
  // The overlap leaves at least 0.05 seconds of a clip: 10 seconds overlap by 0.75, but 0.3
  // seconds only by 0.25.
  const overlap = (seconds: number) =>
    videoOnly ? Math.min(VIDEO_BUCKET_CLIP_OVERLAP_SECONDS, atLeastZero(seconds - SHORTEST_SECONDS)) : 0;

  let free = 0;
  for (const member of members) {
    if (member.joins) continue;
    const seconds = Math.max(SHORTEST_SECONDS, clipSeconds(member));
    free = Math.max(free, startOf(member) + seconds - overlap(seconds));
  }
  for (const member of members) {
    const seconds = clipSeconds(member);
    // Standing clips get their type and trims renewed as well, but keep their start.
    member.data = { ...member.data, bucketType: videoOnly ? 'video' : 'audio', ...trimsOf(member, seconds) };
    delete member.data.bucketDuration;
    if (!member.joins) continue;
    // Raises the start of joining clips only. Once raised, free stays at or above the minimum for
    // those that follow.
    if (Number.isFinite(minimumStart)) free = Math.max(free, minimumStart);
    member.data.startOffset = free;
    free += Math.max(SHORTEST_SECONDS, seconds - overlap(seconds));
  }
}

function clipSeconds(member: Member): number {
  // A duration of 0 counts as missing here, unlike in estimatedSeconds.
  return leadingNumber(member.duration) || DEFAULT_SECONDS;
}

function trimsOf({ data }: Member, seconds: number): RowData {
  const lengths = [data.videoOriginalDuration, data.tricasterDuration].map(leadingNumber);
  const full = lengths.find((length) => Number.isFinite(length) && length > 0) ?? seconds;
  const start = atLeastZero(numberOr(0, data.videoTrimStart));
  // Without a stored end trim the rest is cut: 30 seconds of material, 5 trimmed at the start and
  // a clip of 10 leave 15.
  const end = atLeastZero(numberOr(full - start - seconds, data.videoTrimEnd));
  return { videoOriginalDuration: full, videoTrimStart: start, videoTrimEnd: end };
}
