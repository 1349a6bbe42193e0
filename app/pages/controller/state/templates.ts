import { placeOf } from '../../../shared/templateNames.ts';
import { ApiError, get, post, upload } from '../../shared/api.ts';
import { newest } from '../../shared/newest.ts';
import { attempt, note } from '../../shared/notices.ts';
import { everydayFirst, orderAfterDrop } from '../model/buckets.ts';
import type { Template } from '../model/templates.ts';
import { type Desk, desk } from './desk.ts';

const keep = newest<Pick<Desk, 'bucketOrder' | 'templates'>>(desk.set);

export async function loadTemplates(): Promise<void> {
  await attempt('The templates could not be read', () => keep(readTemplates));
}

async function readTemplates() {
  const [list, order, buckets] = await Promise.all([
    get<Template[]>('/api/templates'),
    get<{ value: unknown }>('/api/settings/template_order'),
    get<{ name: string }[]>('/api/buckets').catch(() => []), // strangers have none of their own
  ]);
  // The list names an HTML template after its file; its manifest knows better.
  const named = list.map((template) => ({ ...template, name: template.templateDescriptor?.name ?? template.name }));
  const sorted = order.value ? named : everydayFirst(named);
  const bucketOrder = buckets.map(({ name }) => name);
  return { bucketOrder, templates: new Map(sorted.map((template) => [template.filename, template])) };
}

/** Adds the package of a template; one that has its name already gives way only when the operator says so. */
export async function addTemplate(template: File, overwrite = false): Promise<void> {
  const added = await attempt('The template was not added', () => install(template, overwrite));
  if (!added) return;
  if (added.isTaken) return note(added.words, { label: 'Replace it', run: () => addTemplate(template, true) });
  await loadTemplates();
  const listed = [...desk.get().templates.values()].filter(
    ({ isUserTemplate, filename }) => isUserTemplate && placeOf(filename).folder === added.folder,
  );
  const names = listed.map(({ name }) => name).join(', ');
  note(`${names || added.folder} ${listed.length > 1 ? 'are' : 'is'} in the template browser`);
}

async function install(template: File, overwrite: boolean) {
  try {
    const fields = { overwrite: String(overwrite), template };
    const { template_name: folder } = await upload<{ template_name: string }>('/api/templates/upload', fields);
    return { isTaken: false as const, folder };
  } catch (error) {
    if (error instanceof ApiError && error.status === 409) return { isTaken: true as const, words: error.message };
    throw error;
  }
}

/** Puts a template in front of another, for this operator. */
export async function moveTemplate(moved: string, target: string): Promise<void> {
  if (moved === target) return;
  const { templates } = desk.get();
  const order = orderAfterDrop(templates.values(), moved, target);
  // At once: the next move begins with this one.
  desk.set({ templates: new Map(order.map((filename) => [filename, templates.get(filename)!])) });
  await attempt('The order was not stored', () => post('/api/templates/order', { order }));
  await loadTemplates();
}
