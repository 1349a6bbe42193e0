import type { Connection } from '../database/connection.ts';

export interface BucketRow {
  id: number;
  name: string;
  is_global: number;
  /** The owner; null stands for a global bucket that somebody assigned a template to. */
  user_id: number | null;
  sort_order: number;
  is_visible: number;
  created_at: string;
  updated_at: string;
}

export interface AssignmentRow {
  id: number;
  template_filename: string;
  bucket_id: number;
  user_id: number | null;
  sort_order: number;
  created_at: string;
}

export type BucketTemplate = Pick<AssignmentRow, 'template_filename' | 'sort_order'>;
export type BucketChanges = Partial<Pick<BucketRow, 'name' | 'is_visible' | 'sort_order'>>;
export type PlacedTemplate = AssignmentRow & { owner_id: number | null; bucket_name: string; bucket_visible: number };

/** Below stand the ids of the global buckets, which come from a file. */
const FIRST_PERSONAL_ID = 1000;

export class BucketRepository {
  constructor(private readonly db: Connection) {}

  findById(bucketId: number): BucketRow | undefined {
    return this.db.prepare<[number], BucketRow>('SELECT * FROM template_buckets WHERE id = ?').get(bucketId);
  }

  ofUser(userId: number): BucketRow[] {
    return this.db
      .prepare<[number], BucketRow>('SELECT * FROM template_buckets WHERE user_id = ? ORDER BY sort_order, name')
      .all(userId);
  }

  /** Ids are never given twice, as the table's own numbering promises. */
  create(userId: number, name: string, isVisible: boolean): BucketRow {
    return this.db
      .prepare<[number, string, number, number, number], BucketRow>(
        `INSERT INTO template_buckets (id, name, is_global, user_id, is_visible, sort_order)
        SELECT max(?, 1 + coalesce((SELECT seq FROM sqlite_sequence WHERE name = 'template_buckets'), 0)), ?, 0, ?, ?,
          1 + coalesce((SELECT max(sort_order) FROM template_buckets WHERE user_id = ?), 0)
        RETURNING *`,
      )
      .get(FIRST_PERSONAL_ID, name, userId, Number(isVisible), userId)!;
  }

  /** Gives a global bucket the row that assignments to it refer to. */
  ensureGlobal(bucketId: number, name: string): void {
    this.db
      .prepare('INSERT OR IGNORE INTO template_buckets (id, name, is_global, user_id) VALUES (?, ?, 1, NULL)')
      .run(bucketId, name);
  }

  update(bucketId: number, changes: BucketChanges): void {
    const columns = Object.keys(changes).map((column) => `${column} = @${column}`);
    this.db
      .prepare(`UPDATE template_buckets SET ${columns.join(', ')}, updated_at = CURRENT_TIMESTAMP WHERE id = @id`)
      .run({ ...changes, id: bucketId });
  }

  delete(bucketId: number): boolean {
    return this.db.prepare('DELETE FROM template_buckets WHERE id = ?').run(bucketId).changes > 0;
  }

  reorder(userId: number, order: unknown[]): void {
    const place = this.db.prepare('UPDATE template_buckets SET sort_order = ? WHERE id = ? AND user_id = ?');
    this.db.transaction(() => {
      for (const [position, bucketId] of order.entries()) place.run(position, bucketId, userId);
    })();
  }

  /** The owner's own: others may have placed templates in a global bucket of the same id. */
  templatesIn(bucketId: number): BucketTemplate[] {
    return this.db
      .prepare<[number], BucketTemplate>(
        `SELECT template_filename, assignment.sort_order
        FROM template_bucket_assignments AS assignment JOIN template_buckets AS bucket ON bucket.id = bucket_id
        WHERE bucket_id = ? AND coalesce(assignment.user_id, bucket.user_id) IS bucket.user_id
        ORDER BY assignment.sort_order, assignment.id`,
      )
      .all(bucketId);
  }

  /** The newest place of a template wins, so an assignment that is made again is a new row. */
  assign(bucketId: number, template: string, userId: number, sortOrder: number): void {
    const insert = this.db.prepare(
      `INSERT INTO template_bucket_assignments (bucket_id, template_filename, user_id, sort_order) VALUES (?, ?, ?, ?)`,
    );
    this.db.transaction(() => {
      this.unassign(bucketId, template, userId);
      insert.run(bucketId, template, userId, sortOrder);
    })();
  }

  unassign(bucketId: number, template: string, userId: number): boolean {
    const removed = this.db
      .prepare(
        `DELETE FROM template_bucket_assignments
        WHERE bucket_id = ? AND template_filename = ? AND (user_id = ? OR user_id IS NULL)`,
      )
      .run(bucketId, template, userId);
    return removed.changes > 0;
  }

  /** Where a user put templates, the newest place first. */
  placesBy(userId: number): PlacedTemplate[] {
    return this.db
      .prepare<[number], PlacedTemplate>(
        `SELECT assignment.*, bucket.user_id AS owner_id, bucket.name AS bucket_name,
          bucket.is_visible AS bucket_visible
        FROM template_bucket_assignments AS assignment JOIN template_buckets AS bucket ON bucket.id = bucket_id
        WHERE assignment.user_id = ?
        ORDER BY assignment.id DESC`,
      )
      .all(userId);
  }
}
