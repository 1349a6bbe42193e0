/*
 * Keeps the templates and fills in what an entry leaves open. Both `create` and `update` build a
 * whole template from `headOf` and `writtenBody`, pass it through `complete`, and read the stored
 * row back for their answer.
 */
import type { MailTemplate } from '../../../../shared/mail/broadcasts.ts';
import type { Connection } from '../../../database/connection.ts';
import { TemplateRepository, type WrittenTemplate } from '../../../repositories/mail/TemplateRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import { numericReading } from '../../../utils/looseValues.ts';
import { type Entry, firstName, LONGEST_HEADER, typed } from '../entries.ts';
import { defaultTemplate } from './defaultTemplate.ts';
import { writtenBody } from './writtenBody.ts';

/** What broadcasts start from. */
export class Templates {
  private readonly stored: TemplateRepository;

  constructor(db: Connection) {
    this.stored = new TemplateRepository(db);
  }

  /** There is always one to begin with. */
  seedDefaultTemplate(): void {
    if (!this.stored.hasName(defaultTemplate.name)) this.stored.create(defaultTemplate, null);
  }

  /** One at a time: they can be long. */
  *list(): Iterable<MailTemplate[]> {
    // The ids are asked for first, so a template may be gone when its turn comes; its slice is
    // then empty instead of holding `undefined`.
    for (const id of this.stored.ids()) yield [this.stored.find(id) ?? []].flat();
  }

  get(templateId: unknown): MailTemplate {
    const template = this.stored.find(numericReading(templateId));
    if (!template) throw notFound();
    return template;
  }

  create(entry: Entry, createdBy: number | undefined): MailTemplate {
    return this.get(this.stored.create(complete({ ...headOf(entry), ...writtenBody(entry) }), createdBy ?? null));
  }

  /** What the entry doesn't name stays. */
  update(templateId: unknown, entry: Entry): MailTemplate {
    const before = this.get(templateId);
    // An empty string counts as named, and only `undefined` as left out.
    const says = (...fields: string[]) => fields.some((field) => entry[field] !== undefined);
    const html = says('html', 'htmlBody') ? {} : { html: before.html };
    // Spread last below, so the old text wins over one derived from new HTML. With `text: ''` it
    // isn't kept, and `writtenBody` derives a new one.
    const text = says('text', 'textBody') ? {} : { text: before.text };
    const after = { ...headOf({ ...before, ...entry }), ...writtenBody({ ...entry, ...html }), ...text };
    // Checked after merging: `html: ''` is named, so the old HTML doesn't step in, and the change
    // is refused.
    this.stored.update(before.id, complete(after));
    return this.get(before.id);
  }

  delete(templateId: unknown): void {
    if (!this.stored.delete(numericReading(templateId))) throw notFound();
  }
}

const headOf = ({ name, subject }: Entry) => ({
  name: firstName(name),
  subject: typed(subject).slice(0, LONGEST_HEADER),
});

function complete(template: WrittenTemplate): WrittenTemplate {
  if (!template.name || !template.html) throw refusal('Template name and HTML are required');
  return template;
}

const notFound = () => refusal('Mail template not found', 404);
