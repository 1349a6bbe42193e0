/*
 * Joins two sources into one list of template categories: global buckets from a JSON file, read
 * when the service is built, and personal ones from the database. The database also holds what a
 * user placed into a global bucket, which changes that user's view alone. To find a template's
 * bucket, the user's own places are asked first and the global lists second. Limits and taken
 * names are thrown as refusals, while failures during assigning or reordering are logged and come
 * back as false.
 */
import { readFileSync } from 'node:fs';
import type { Connection } from '../../database/connection.ts';
import {
  type AssignmentRow,
  type BucketChanges,
  BucketRepository,
  type BucketRow,
  type BucketTemplate,
} from '../../repositories/BucketRepository.ts';
import { messageOf, refusal } from '../../utils/errors.ts';

/**
 * Resolved from this module and not from the working directory, which gives
 * app/config/globalTemplates.json.
 */
const GLOBAL_BUCKETS_FILE = new URL('../../../config/globalTemplates.json', import.meta.url);

// What stands in buckets is read with each list of templates, and on the hosted service everybody waits for that.
const LONGEST_NAME = 200;
const MOST_BUCKETS = 100;
const MOST_PLACES = 1000;

interface GlobalBucketDefinition {
  id: number;
  name: string;
  is_visible: boolean;
  sort_order: number;
  templates?: string[];
}

export interface GlobalBucket extends GlobalBucketDefinition {
  templates: string[];
  user_id: 0;
  isGlobal: true;
}

export interface PersonalBucket extends BucketRow {
  templates: BucketTemplate[];
  isGlobal: false;
}

export type TemplateBucket = GlobalBucket | PersonalBucket;

/** The bucket of one template, as the template list shows it. */
export interface BucketInfo extends Partial<AssignmentRow> {
  bucket_id: number;
  template_filename: string;
  bucket_name: string;
  bucket_visible: boolean | number;
}

/** The categories of the template list: those of the shipped file for everybody, and each user's own. */
export class BucketService {
  private readonly globalBuckets: GlobalBucketDefinition[];
  private readonly buckets: BucketRepository;

  constructor(connection: Connection) {
    this.buckets = new BucketRepository(connection);
    this.globalBuckets = this.loadGlobalBuckets();
  }

  /**
   * A file that can't be read, or has no list, leaves the service without global buckets; personal
   * ones still work.
   */
  loadGlobalBuckets(): GlobalBucketDefinition[] {
    try {
      const { buckets } = JSON.parse(readFileSync(GLOBAL_BUCKETS_FILE, 'utf8'));
      if (!Array.isArray(buckets)) throw new Error('no list of buckets');
      console.log(`[BucketService] Loaded ${buckets.length} global buckets from config`);
      return buckets;
    } catch (error) {
      console.error(`[BucketService] Failed to load global buckets config: ${messageOf(error)}`);
      return [];
    }
  }

  getBuckets(userId: number | null = null): TemplateBucket[] {
    if (!userId) return this.globalBuckets.map((bucket) => asGlobal(bucket));
    // What remains are places in buckets that the user doesn't own, to be added to the global
    // ones; those in own buckets come with asPersonal.
    const placed = this.buckets.placesBy(userId).filter((place) => place.owner_id !== userId);
    const added = (bucketId: number) =>
      placed.filter((place) => place.bucket_id === bucketId).map((place) => place.template_filename);
    return [
      ...this.globalBuckets.map((bucket) => asGlobal(bucket, added(bucket.id))),
      ...this.buckets.ofUser(userId).map((row) => this.asPersonal(row)),
    ];
  }

  getBucketTemplates(bucketId: number): BucketTemplate[] {
    return this.buckets.templatesIn(bucketId);
  }

  createBucket(userId: number, name: string, isVisible = true): TemplateBucket {
    this.requireFreeName(userId, name);
    // The new one is not counted yet: with 99 the hundredth is made, with 100 it is refused.
    if (this.buckets.ofUser(userId).length >= MOST_BUCKETS) throw refusal('You have too many buckets', 413);
    return this.asPersonal(this.buckets.create(userId, name, isVisible));
  }

  /** Older personal buckets may have the id of a global one: their owner gets his own, everybody else the global. */
  getBucketById(bucketId: number, userId: number | null = null): TemplateBucket | null {
    const row = this.buckets.findById(bucketId);
    const shared = this.globalBuckets.find(({ id }) => id === bucketId);
    // A row and a global bucket can share an id, such as 12; then the row counts only for its
    // owner. The null check is needed because a row without an owner would otherwise match a
    // caller without a user id.
    if (row && (!shared || (row.user_id !== null && row.user_id === userId))) return this.asPersonal(row);
    return shared ? asGlobal(shared) : null;
  }

  updateBucket(bucketId: number, updates: Record<string, unknown>): TemplateBucket | null {
    const row = this.buckets.findById(bucketId);
    if (!row) return null;
    const changes = changesOf(updates);
    // The bucket's own id is left out of the comparison, so saving it under its present name is no
    // conflict.
    if (changes.name !== undefined && row.user_id) this.requireFreeName(row.user_id, changes.name, bucketId);
    if (Object.keys(changes).length > 0) this.buckets.update(bucketId, changes);
    // Asked as the owner, since for an id that a global bucket has too the answer would otherwise
    // be the global one.
    return this.getBucketById(bucketId, row.user_id);
  }

  deleteBucket(bucketId: number): boolean {
    return this.buckets.delete(bucketId);
  }

  /** A template assigned to a global bucket moves there for this user alone. */
  assignTemplate(bucketId: number, templateFilename: string, userId: number, sortOrder = 0): boolean {
    // Stands before the try, so that the refusal reaches the caller and doesn't turn into false.
    // At 1000 places, even moving a template that already has one is refused.
    if (this.buckets.placesBy(userId).length >= MOST_PLACES) throw refusal('Your buckets are full', 413);
    try {
      const bucket = this.getBucketById(bucketId, userId);
      // A global bucket comes from the file, so its row is made sure of before an assignment names
      // its id.
      if (bucket?.isGlobal) this.buckets.ensureGlobal(bucketId, bucket.name);
      this.buckets.assign(bucketId, templateFilename, userId, sortOrder);
      return true;
    } catch (error) {
      console.error('[BucketService] Error assigning template:', error);
      return false;
    }
  }

  removeTemplate(bucketId: number, templateFilename: string, userId: number): boolean {
    const bucket = this.getBucketById(bucketId, userId);
    if (!bucket) return false;
    if (bucket.isGlobal) {
      console.warn('[BucketService] Cannot remove template from global bucket directly');
      return false;
    }
    return this.buckets.unassign(bucketId, templateFilename, userId);
  }

  reorderBuckets(userId: number, order: unknown[]): boolean {
    try {
      this.buckets.reorder(userId, order);
      return true;
    } catch (error) {
      console.error('[BucketService] Error reordering buckets:', error);
      return false;
    }
  }

  getTemplateBucket(templateFilename: string, userId: number | null = null): BucketInfo | null {
    return this.bucketFinder(userId)(templateFilename);
  }

  /** The same for a whole list: the user's own places are read once. */
  bucketFinder(userId: number | null): (templateFilename: string) => BucketInfo | null {
    const chosen = new Map<string, BucketInfo>();
    // An owner_id equal to the user marks a place in an own bucket, which brings its name along:
    // shared is null. For the others the file gives name and visibility; undefined means that it
    // has no such bucket, and the place is skipped. The first place of a template wins, so
    // placesBy has to return the latest choice first.
    for (const { owner_id, ...place } of userId ? this.buckets.placesBy(userId) : []) {
      const shared = owner_id === userId ? null : this.globalBuckets.find(({ id }) => id === place.bucket_id);
      if (shared === undefined || chosen.has(place.template_filename)) continue;
      const bucket = shared ? { ...place, bucket_name: shared.name, bucket_visible: shared.is_visible } : place;
      chosen.set(place.template_filename, bucket);
    }
    return (filename) => chosen.get(filename) ?? this.globalBucketOf(filename);
  }

  private globalBucketOf(templateFilename: string): BucketInfo | null {
    const bucket = this.globalBuckets.find(({ templates }) => templates?.includes(templateFilename));
    if (!bucket) return null;
    return {
      bucket_id: bucket.id,
      template_filename: templateFilename,
      user_id: 0,
      bucket_name: bucket.name,
      bucket_visible: bucket.is_visible,
      sort_order: 0,
    };
  }

  private requireFreeName(userId: number, name: string, except?: number): void {
    if (name.length > LONGEST_NAME) throw refusal('The name is too long', 413);
    const taken = this.buckets.ofUser(userId).some((bucket) => bucket.name === name && bucket.id !== except);
    if (taken) throw refusal('Bucket with this name already exists', 409);
  }

  private asPersonal(row: BucketRow): PersonalBucket {
    return { ...row, templates: this.getBucketTemplates(row.id), isGlobal: false };
  }
}

function asGlobal(bucket: GlobalBucketDefinition, added: string[] = []): GlobalBucket {
  // The set keeps a template single when the user placed it in a global bucket that lists it
  // already.
  const templates = [...new Set([...(bucket.templates ?? []), ...added])];
  return { ...bucket, templates, user_id: 0, isGlobal: true };
}

/** The columns that may be changed, with their values as given; a column holds no object, and SQLite no booleans. */
function changesOf(updates: Record<string, unknown>): BucketChanges {
  // Other keys are dropped silently, and so are columns given as undefined; null has the type
  // object and is refused below.
  const known = ['name', 'is_visible', 'sort_order'].filter((column) => updates[column] !== undefined);
  return Object.fromEntries(
    known.map((column) => {
      const value = updates[column];
      if (typeof value === 'object') throw refusal(`Invalid ${column}`);
      return [column, typeof value === 'boolean' ? Number(value) : value];
    }),
  );
}
