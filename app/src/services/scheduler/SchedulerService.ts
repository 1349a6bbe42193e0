/*
 * Serves the calendars of a user or a team and takes changes to their bookings and their fallback
 * rundown. Reading goes through find, which settles the days, checks the size and fetches the
 * rows; read then gives them the form that pages know, and readNews does so only when their hash
 * has changed. Writing goes the other way: loose fields from a request are checked and turned into
 * columns before the repository gets them. The one state kept between calls is the map of recent
 * forms, with which saveBlock recognises a booking that is sent twice.
 */
import { createHash } from 'node:crypto';
import { BOOKING_STATUSES, type Booking, LONGEST_STUDIO_PLAN } from '../../../shared/bookings.ts';
import {
  addDaysToDateKey,
  formatDateKeyFromDate,
  keptEndDateKey,
  normalizeDateKey,
  parseTimeString,
  resolveSchedulerEndDateKey,
} from '../../../shared/calendarDays.ts';
import type { Connection } from '../../database/connection.ts';
import { refuseLargeRundown } from '../../repositories/rundown/PlaylistRepository.ts';
import {
  type BlockColumns,
  type BlockRow,
  type CalendarOwner,
  type FallbackRow,
  SchedulerRepository,
} from '../../repositories/scheduler/SchedulerRepository.ts';
import { refusal } from '../../utils/errors.ts';
import { leadingInteger, limited, parseJson } from '../../utils/looseValues.ts';
import type { SchedulerScope } from './SchedulerScope.ts';
import { parseHourValue, parseLoopFlag, serializeSchedulerJsonPayload } from './schedulerPayload.ts';

/** Of the rundowns in one answer, in bytes: more would take the memory that everybody needs. */
const MOST_BYTES_SHOWN = 100_000_000;
const TOO_MUCH = 'These days hold too much to be shown at once. Please ask for fewer';
const DAYS = { shown: 7, most: 14 };
/**
 * Bounds the map of forms, which lives in the memory of one service: after a restart a form sent
 * again counts as a new one.
 */
const FORMS_KNOWN = 1000;

type Request = Record<string, unknown>;
/** A booking as somebody sent it. */
type Sent = { [Field in keyof Booking]?: unknown };

/** Plans rundowns on calendars; what a rundown, a role or a studio plan contains is the page's business. */
export class SchedulerService {
  private readonly calendars: SchedulerRepository;
  /** The bookings that were made of late, by the forms they were written in. */
  private readonly booked = new Map<string, number>();

  constructor(db: Connection) {
    this.calendars = new SchedulerRepository(db);
  }

  /**
   * The default for found is evaluated only when the argument is left out. readNews passes the
   * rows it has hashed, so that the version and the blocks in one answer come from the same
   * reading.
   */
  read(scope: SchedulerScope, request: Request, found = this.find(scope, request)) {
    // Whatever else the scope holds is spread into the answer, so a field added to SchedulerScope
    // reaches the page unless it is taken out here.
    const { owner, team, ...shown } = scope;
    return {
      scopeType: owner.scopeType,
      ...shown,
      teamId: team?.id ?? null,
      teamName: found.teamName,
      ...found.span,
      serverTime: new Date().toISOString(),
      blocks: found.blocks.map(scheduledBlock),
      fallback: shownFallback(found.fallback),
    };
  }

  /** What a page gets that asks for a calendar, as JSON. */
  answer(scope: SchedulerScope, request: Request): Uint8Array {
    // A version is sent only to pages that send known, with whatever value. A null from readNews
    // becomes unchanged: true, while a full calendar has no such field.
    const calendar = request.known === undefined ? this.read(scope, request) : this.readNews(scope, request);
    return Buffer.from(JSON.stringify({ status: 'ok', ...(calendar ?? { unchanged: true }) }));
  }

  /** For pages that ask again and again: null while the calendar is still the version that they know. */
  readNews(scope: SchedulerScope, request: Request) {
    const found = this.find(scope, request);
    // Hashes the stored rows and not the finished answer, whose serverTime differs from call to
    // call and would make each version a new one. The span is part of it, so a calendar that
    // starts today by default gets a new version at the change of day.
    const version = createHash('sha1')
      .update(JSON.stringify([scope, found]))
      .digest('base64url');
    return request.known === version ? null : { version, ...this.read(scope, request, found) };
  }

  private find({ owner, team }: SchedulerScope, request: Request) {
    const days = limited(leadingInteger(request.days), 1, DAYS.most, DAYS.shown);
    const startDate = normalizeDateKey(request.startDate) ?? formatDateKeyFromDate(new Date());
    // Both ends count: 7 days that start on the 1st end on the 7th, hence the one day less.
    const endDate = addDaysToDateKey(startDate, days - 1);
    // Has to come before the blocks are fetched, since it is the loading of their rundowns that
    // takes the memory.
    if (this.calendars.sizeBetween(owner, startDate, endDate) > MOST_BYTES_SHOWN) throw refusal(TOO_MUCH, 413);
    return {
      span: { days, startDate, endDate },
      teamName: team && this.calendars.teamName(team.id),
      blocks: this.calendars.blocksBetween(owner, startDate, endDate),
      fallback: this.calendars.fallback(owner),
    };
  }

  /** A request that says which fields were edited changes only those; any other one replaces the whole booking. */
  saveBlock(owner: CalendarOwner, request: Request, editor: number) {
    // Names one filled-in form, so that sending it again can be recognised. It is cut before both
    // the lookup and the storing, so a longer one still finds itself.
    const form = trimmed(request.form, '').slice(0, 80);
    // An id in the request goes first. Without one, a form that has already led to a booking gives
    // the id of that booking, and the request becomes an update instead of a second booking.
    const asked = leadingInteger(request.id) || this.bookedBefore(owner, form);
    const { edited } = request;
    // Edits need a stored booking to be laid over; for a new one the list is ignored and the
    // request is taken whole.
    const booking = asked > 0 && Array.isArray(edited) ? this.withEdits(owner, asked, request, edited) : request;
    // Read from the merged booking, because a request with edits may leave out the day and the
    // slot when they did not change.
    const { dateKey, slot } = placeOf(booking);
    const block = blockColumns(booking, dateKey, slot);
    // An id that matches no booking of this owner is refused; it does not lead to a new booking.
    if (asked > 0 && !this.calendars.updateBlock(owner, asked, block, editor)) throw blockNotFound();
    const id = asked > 0 ? asked : this.calendars.addBlock(owner, block, editor);
    // Remembered only once the repository has stored the booking, so a refused attempt leaves the
    // form free for the next one.
    if (form) this.booked.set(form, id);
    // A Map keeps the order of insertion, so the first key is the one added longest ago. Setting a
    // known form again does not move it to the end. One entry at most is added per call, so
    // removing one is enough.
    if (this.booked.size > FORMS_KNOWN) this.booked.delete(this.booked.keys().next().value!);
    return { id, dateKey, slot, endDateKey: block.end_date_key };
  }

  /** Whoever never got the answer books once more, and so does his browser. */
  private bookedBefore(owner: CalendarOwner, form: string): number {
    // An empty form is never stored and therefore finds nothing. The booking is looked up as well,
    // because it may have been deleted since, or belong to another calendar; 0 then makes
    // saveBlock add a new one.
    const id = this.booked.get(form);
    return id && this.calendars.block(owner, id) ? id : 0;
  }

  /** The booking as it is now: a colleague may have changed the other fields since they were read. */
  private withEdits(owner: CalendarOwner, id: number, request: Request, edited: unknown[]): Request {
    const row = this.calendars.block(owner, id);
    if (!row) throw blockNotFound();
    // What has a column of JSON stays when it is left out.
    const { productionInfo, teamRoles, studioPlan, ...stored } = scheduledBlock(row);
    // Fields that were sent but not named in edited are dropped, so an outdated value from the
    // page does not overwrite what is stored.
    const edits: Request = Object.fromEntries(Object.entries(request).filter(([field]) => edited.includes(field)));
    // Worked out for the new day if a valid one was sent, otherwise for the stored day. It stands
    // before the edits in the result, so an end date that was itself edited wins. An edited day
    // that is invalid is still refused later, by placeOf.
    const endDateKey = keptEndDateKey(stored, normalizeDateKey(edits.dateKey) ?? stored.dateKey);
    return { ...stored, endDateKey, ...edits };
  }

  /** Deletes one booking, or without an id all that start in that half hour. */
  deleteBlock(owner: CalendarOwner, request: Request) {
    // A valid day and slot are needed even when an id names the booking, since they are part of
    // the result.
    const { dateKey, slot } = placeOf(request);
    const asked = leadingInteger(request.id);
    if (asked > 0) this.calendars.deleteBlock(owner, asked);
    else this.calendars.deleteSlot(owner, dateKey, slot);
    return { id: asked > 0 ? asked : null, dateKey, slot };
  }

  saveFallback(owner: CalendarOwner, request: Request, editor: number): void {
    const fallback = {
      fallback_name: trimmed(request.name, 'Fallback'),
      fallback_content_type: trimmed(request.contentType, 'fallback'),
      fallback_color: trimmed(request.color, ''),
      fallback_playlist_json: rowsOf(request),
    };
    this.calendars.saveFallback(owner, fallback, editor);
  }
}

const blockNotFound = () => refusal('Scheduled block not found', 404);

/**
 * Slot 0 is the first half hour of the day and valid, which is why the check is for null and not
 * for a falsy value.
 */
function placeOf(request: Request): { dateKey: string; slot: number } {
  const dateKey = normalizeDateKey(request.dateKey);
  const slot = parseHourValue(request.slot);
  if (dateKey === null || slot === null) throw refusal('Invalid dateKey or slot');
  return { dateKey, slot };
}

function rowsOf({ playlist }: Sent): string {
  if (!Array.isArray(playlist)) throw refusal('playlist must be an array');
  const rows = JSON.stringify(playlist);
  // Measured on the text that will be stored, in characters, and not by the number of rows.
  refuseLargeRundown(rows.length);
  return rows;
}

function trimmed(value: unknown, otherwise: string): string {
  return typeof value === 'string' ? value.trim() : otherwise;
}

/**
 * Gives loose fields the types of the columns: a wrong type becomes a default, while a playlist
 * that is no list, or plans that are too long, are refused. Notes keep their outer spaces, unlike
 * the name. The three JSON columns are undefined when their field is absent, which is what lets
 * withEdits leave them out.
 */
function blockColumns(request: Sent, dateKey: string, slot: number): BlockColumns {
  const playlist = rowsOf(request);
  const start = parseTimeString(request.startTime);
  const end = parseTimeString(request.endTime);
  const status = trimmed(request.eventStatus, '').toLowerCase();
  return {
    date_key: dateKey,
    slot,
    start_time: start,
    end_date_key: resolveSchedulerEndDateKey(dateKey, start, end, request.endDateKey),
    end_time: end,
    name: trimmed(request.name, ''),
    content_type: trimmed(request.contentType, 'general'),
    event_status: BOOKING_STATUSES.find((each) => each === status) ?? 'new',
    color: trimmed(request.color, ''),
    loop: parseLoopFlag(request.loop) ? 1 : 0,
    playlist_json: playlist,
    notes: typeof request.notes === 'string' ? request.notes : '',
    production_info_json: serializeSchedulerJsonPayload(request.productionInfo, {}, 50_000),
    team_roles_json: serializeSchedulerJsonPayload(request.teamRoles, {}, 50_000),
    studio_plan_json: serializeSchedulerJsonPayload(request.studioPlan, null, LONGEST_STUDIO_PLAN),
  };
}

/**
 * The counterpart of blockColumns. Empty text and null in a column lead to the same default, and a
 * booking without an end date ends on the day it starts. withEdits feeds the result back into
 * blockColumns, so the field names here have to match those read there.
 */
function scheduledBlock(row: BlockRow): Booking {
  return {
    id: row.id,
    dateKey: row.date_key,
    slot: row.slot,
    startTime: row.start_time || null,
    endDateKey: row.end_date_key || row.date_key,
    endTime: row.end_time || null,
    name: row.name || '',
    contentType: row.content_type || 'general',
    eventStatus: row.event_status || 'new',
    color: row.color || '',
    loop: Boolean(row.loop),
    notes: row.notes || '',
    productionInfo: parseJson(row.production_info_json, {}) || {},
    teamRoles: (parseJson(row.team_roles_json, {}) || {}) as Booking['teamRoles'],
    studioPlan: parseJson(row.studio_plan_json, null),
    playlist: listFrom(row.playlist_json),
    updatedAt: row.updated_at,
    updatedByName: row.updated_by_name || 'Unknown',
  };
}

function shownFallback(stored: FallbackRow | undefined) {
  // Only a missing row or an empty text means that there is no fallback. A stored "[]" is text too
  // and gives a fallback with an empty playlist.
  if (!stored?.fallback_playlist_json) return null;
  return {
    name: stored.fallback_name || 'Fallback',
    contentType: stored.fallback_content_type || 'fallback',
    color: stored.fallback_color || '',
    playlist: listFrom(stored.fallback_playlist_json),
    updatedAt: stored.updated_at,
  };
}

function listFrom(text: string): Booking['playlist'] {
  // Text can be valid JSON and still be no list, such as an object or null, so the type is checked
  // after parsing.
  const value = parseJson(text, []);
  return Array.isArray(value) ? value : [];
}
