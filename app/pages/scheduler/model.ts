import type { Booking, BookingStatus } from '../../shared/bookings.ts';
import { timeStringToMinutes } from '../../shared/calendarDays.ts';

export type Scope = 'team' | 'personal';
export type Rows = Booking['playlist'];

/** Whose calendar it is: somebody may work in another team by now. */
export interface Place {
  scope: Scope;
  teamId: number | null;
}

export type Block = Booking & Place;

/** A booking in its form; a new one has neither a number nor a calendar yet, and its end follows from its times. */
export type Draft = Omit<Block, Later> & Partial<Pick<Block, Later>>;
type Later = 'id' | 'endDateKey' | keyof Place;

export interface Fallback {
  name: string;
  playlist: Rows;
}

export interface Calendar {
  /** Services of older versions have none. */
  version?: string;
  calendarScope: Scope;
  availableScopes: { team: boolean; personal: boolean };
  teamId: number | null;
  teamName: string | null;
  blocks: Block[];
  fallback: Fallback | null;
}

export const DAY = 24 * 60;

export function timeOf(minutes: number): string {
  const inDay = ((minutes % DAY) + DAY) % DAY;
  return `${String(Math.floor(inDay / 60)).padStart(2, '0')}:${String(inDay % 60).padStart(2, '0')}`;
}

/** A day as it is spoken of. */
export function dayInWords(dateKey: string): { weekday: string; date: string } {
  const day = new Date(`${dateKey}T12:00`);
  const write = (format: Intl.DateTimeFormatOptions) => day.toLocaleDateString('en-GB', format);
  return { weekday: write({ weekday: 'short' }), date: write({ day: 'numeric', month: 'short' }) };
}

export const STATUS_NAMES: Record<BookingStatus, string> = {
  new: 'New',
  todo: 'To do',
  requested: 'Requested',
  playout: 'Ready',
  done: 'Done',
  postponed: 'Postponed',
  cancelled: 'Cancelled',
};

/** The part of a block that lies on one day, beside those it overlaps. */
export interface Piece {
  block: Block;
  from: number;
  to: number;
  lane: number;
  lanes: number;
}

export function piecesOf(blocks: readonly Block[], dateKey: string): Piece[] {
  const pieces = blocks
    .filter((block) => block.dateKey <= dateKey && block.endDateKey >= dateKey)
    .map((block) => ({ block, ...spanOn(block, dateKey), lane: 0, lanes: 1 }))
    .filter(({ from, to }) => to > from)
    .toSorted((a, b) => a.from - b.from || b.to - a.to);
  for (const cluster of clustersOf(pieces)) layOut(cluster);
  return pieces;
}

function spanOn(block: Block, dateKey: string): { from: number; to: number } {
  const start = timeStringToMinutes(block.startTime) ?? block.slot * 30;
  const from = block.dateKey === dateKey ? start : 0;
  const end = timeStringToMinutes(block.endTime) ?? start + 30;
  return { from, to: block.endDateKey === dateKey ? end : DAY };
}

/** Runs of pieces in which each overlaps one before it. */
function clustersOf(pieces: Piece[]): Piece[][] {
  const clusters: Piece[][] = [];
  let end = -1;
  for (const piece of pieces) {
    if (piece.from >= end) clusters.push([]);
    clusters.at(-1)!.push(piece);
    end = Math.max(end, piece.to);
  }
  return clusters;
}

function layOut(cluster: Piece[]): void {
  const ends: number[] = [];
  for (const piece of cluster) {
    const free = ends.findIndex((end) => end <= piece.from);
    piece.lane = free < 0 ? ends.length : free;
    ends[piece.lane] = piece.to;
  }
  for (const piece of cluster) piece.lanes = ends.length;
}
