/** How far a booking of the calendar is, as people choose it. */
export const BOOKING_STATUSES = ['new', 'todo', 'requested', 'playout', 'done', 'postponed', 'cancelled'] as const;
export type BookingStatus = (typeof BOOKING_STATUSES)[number];

/** What a booking has: its form writes it, the server stores it, and every calendar gives it back. */
export interface Booking {
  id: number;
  /** The day it starts on, as YYYY-MM-DD. */
  dateKey: string;
  /** The half-hour of that day under which it is filed. */
  slot: number;
  startTime: string | null;
  endDateKey: string;
  endTime: string | null;
  name: string;
  contentType: string;
  eventStatus: BookingStatus;
  color: string;
  loop: boolean;
  notes: string;
  /** Kept for other programs; no page shows it. */
  productionInfo?: unknown;
  /** Who does what; a list where several do the same. */
  teamRoles: Record<string, string | string[]>;
  /** What the studio planner made; null without one. */
  studioPlan: unknown;
  playlist: Record<string, unknown>[];
  updatedAt?: string;
  updatedByName?: string;
}

/** A studio plan whose JSON is longer isn't stored with its booking. */
export const LONGEST_STUDIO_PLAN = 150_000;
