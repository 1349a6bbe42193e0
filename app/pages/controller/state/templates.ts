import { get, post } from '../../shared/api.ts';
import { attempt } from '../../shared/notices.ts';
import { everydayFirst, orderAfterDrop } from '../model/buckets.ts';
import type { Template } from '../model/templates.ts';
import { desk } from './desk.ts';

export async function loadTemplates(): Promise<void> {
  await attempt('The templates could not be read', async () => {
    const [list, order, buckets] = await Promise.all([
      get<Template[]>('/api/templates'),
      get<{ value: unknown }>('/api/settings/template_order'),
      get<{ name: string }[]>('/api/buckets').catch(() => []), // strangers have none of their own
    ]);
    // The list names an HTML template after its file; its manifest knows better.
    const named = list.map((template) => ({ ...template, name: template.templateDescriptor?.name ?? template.name }));
    const sorted = order.value ? named : everydayFirst(named);
    const bucketOrder = buckets.map(({ name }) => name);
    desk.set({ bucketOrder, templates: new Map(sorted.map((template) => [template.filename, template])) });
  });
}

/** Puts a template in front of another, for this operator. */
export async function moveTemplate(moved: string, target: string): Promise<void> {
  if (moved === target) return;
  const order = orderAfterDrop(desk.get().templates.values(), moved, target);
  await attempt('The order was not stored', () => post('/api/templates/order', { order }));
  await loadTemplates();
}
