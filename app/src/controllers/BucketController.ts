/*
 * Lists, creates, changes, deletes and orders a caller's template buckets, and puts templates in
 * or takes them out. Each route is built by answering, which finds the caller's id, runs the
 * handler and sends what it returns as JSON. Handlers with a bucket id in the path fetch that
 * bucket first, so its existence and owner are settled before the service changes anything.
 */
import type { Request, RequestHandler } from 'express';
import type { AuthMiddleware } from '../middleware/AuthMiddleware.ts';
import type { BucketService, PersonalBucket, TemplateBucket } from '../services/templates/BucketService.ts';
import { refusal } from '../utils/errors.ts';
import { asText, leadingInteger } from '../utils/looseValues.ts';
import { refusing } from './answers.ts';

const LONGEST_FILENAME = 4000;

/** Each is written by itself. */
const MOST_BUCKETS = 10_000;

/** The routes under `/api/buckets`; every one stands behind a session. */
export class BucketController {
  constructor(
    private readonly buckets: BucketService,
    private readonly auth: AuthMiddleware,
  ) {}

  readonly list = this.answering((userId) => this.buckets.getBuckets(userId));

  readonly create = this.answering((userId, { body }) => {
    const name = asText(body?.name).trim();
    if (!name) throw refusal('Bucket name is required');
    // Only an exact false hides the bucket; a missing is_visible, null or 0 leaves it visible.
    return { status: 'ok', bucket: this.buckets.createBucket(userId, name, body.is_visible !== false) };
  });

  readonly update = this.answering((userId, request) => {
    const { id } = this.ownBucket(request, userId);
    return { status: 'ok', bucket: this.buckets.updateBucket(id, request.body ?? {}) };
  });

  readonly delete = this.answering((userId, request) => {
    const { id } = this.ownBucket(request, userId);
    return { status: 'ok', deleted: this.buckets.deleteBucket(id) };
  });

  readonly assign = this.answering((userId, request) => {
    const { template_filename: filename, sort_order: sortOrder } = request.body ?? {};
    const template = asText(filename);
    if (!template) throw refusal('Template filename is required');
    if (template.length > LONGEST_FILENAME) throw refusal('Template filename is too long', 413);
    const bucket = this.bucketOf(request, userId);
    // A global bucket takes templates from any caller, a personal one only from its owner. Others
    // get the same 404 as for a bucket that doesn't exist.
    if (!bucket.isGlobal && bucket.user_id !== userId) throw refusal('Bucket not found', 404);
    // A sort_order that gives no number becomes 0.
    const place = leadingInteger(sortOrder) || 0;
    return { status: 'ok', assigned: this.buckets.assignTemplate(bucket.id, template, userId, place) };
  });

  readonly remove = this.answering((userId, request) => {
    const template = String(request.params.templateName);
    const bucket = this.bucketOf(request, userId);
    // Stricter than assign: a caller may put a template into a global bucket but not take one out.
    if (bucket.isGlobal) throw refusal('Cannot remove templates from global buckets', 403);
    if (bucket.user_id !== userId) throw refusal('Cannot modify other users buckets', 403);
    return { status: 'ok', removed: this.buckets.removeTemplate(bucket.id, template, userId) };
  });

  readonly reorder = this.answering((userId, { body }) => {
    if (!Array.isArray(body?.order)) throw refusal('Order array is required');
    // Checked before the service sees the list: 10,000 entries pass, 10,001 are refused.
    if (body.order.length > MOST_BUCKETS) throw refusal('Nobody has so many buckets', 413);
    return { status: 'ok', reordered: this.buckets.reorderBuckets(userId, body.order) };
  });

  /**
   * Settles only that the bucket exists. Its owner is not checked here, so handlers that change
   * something must compare user_id themselves or use ownBucket.
   */
  private bucketOf(request: Request, userId: number): TemplateBucket {
    const bucket = this.buckets.getBucketById(leadingInteger(request.params.id), userId);
    if (!bucket) throw refusal('Bucket not found', 404);
    return bucket;
  }

  /**
   * A global, a foreign and a missing bucket all give the same 404, so the answer doesn't tell
   * whether somebody else's bucket exists.
   */
  private ownBucket(request: Request, userId: number): PersonalBucket {
    const bucket = this.bucketOf(request, userId);
    if (bucket.isGlobal || bucket.user_id !== userId) throw refusal('Bucket not found', 404);
    return bucket;
  }

  /**
   * Runs while the fields above are initialised, so it has to stay a method: an arrow function in
   * a field down here would still be undefined then. The services are read only when a request
   * comes.
   */
  private answering(handle: (userId: number, request: Request) => unknown): RequestHandler {
    return refusing('message', (request, response) => {
      response.json(handle(this.auth.getUserId(request), request));
    });
  }
}
