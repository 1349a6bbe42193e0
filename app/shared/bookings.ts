/** How far a booking of the calendar is, as people choose it. */
export const BOOKING_STATUSES = ['new', 'todo', 'requested', 'playout', 'done', 'postponed', 'cancelled'] as const;
export type BookingStatus = (typeof BOOKING_STATUSES)[number];

/** A studio plan whose JSON is longer isn't stored with its booking. */
export const LONGEST_STUDIO_PLAN = 150_000;
