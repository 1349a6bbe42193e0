/*
 * Stores mail templates and hands them out in the shape of the shared type. A list is read in two
 * steps: ids gives the order, and find loads one template with its bodies.
 */
import type { MailTemplate } from '../../../shared/mail/broadcasts.ts';
import type { Connection } from '../../database/connection.ts';

export type WrittenTemplate = Pick<MailTemplate, 'name' | 'subject' | 'html' | 'text'>;

/**
 * The aliases turn columns into the property names of MailTemplate. Rows are returned as they
 * come, so a property without its column here would be missing at run time, unseen by the type
 * check.
 */
const SHOWN = `id, name, subject, html_body AS html, text_body AS text,
  created_at AS createdAt, updated_at AS updatedAt`;

export class TemplateRepository {
  constructor(private readonly db: Connection) {}

  /** The latest change first. */
  ids(): number[] {
    const sql = 'SELECT id FROM mail_templates ORDER BY updated_at DESC, name COLLATE NOCASE';
    return this.db.prepare<[], number>(sql).pluck().all();
  }

  find(id: number): MailTemplate | undefined {
    return this.db.prepare<[number], MailTemplate>(`SELECT ${SHOWN} FROM mail_templates WHERE id = ?`).get(id);
  }

  hasName(name: string): boolean {
    return this.db.prepare('SELECT 1 FROM mail_templates WHERE name = ?').get(name) !== undefined;
  }

  create(template: WrittenTemplate, createdBy: number | null): number {
    const sql = `INSERT INTO mail_templates (name, subject, html_body, text_body, created_by)
      VALUES (@name, @subject, @html, @text, @createdBy)`;
    return Number(this.db.prepare(sql).run({ ...template, createdBy }).lastInsertRowid);
  }

  update(id: number, template: WrittenTemplate): void {
    // All four texts are written, so a caller that changes one passes the others too. An id
    // without a row changes nothing and isn't reported.
    const sql = `UPDATE mail_templates SET name = @name, subject = @subject, html_body = @html, text_body = @text,
      updated_at = CURRENT_TIMESTAMP WHERE id = @id`;
    this.db.prepare(sql).run({ ...template, id });
  }

  delete(id: number): boolean {
    return this.db.prepare('DELETE FROM mail_templates WHERE id = ?').run(id).changes > 0;
  }
}
