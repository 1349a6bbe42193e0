import { existsSync } from 'node:fs';
import { join } from 'node:path';
import {
  type PublicDescriptor,
  type TemplateDescriptor,
  toPublicTemplateDescriptor,
} from '../../ograf/TemplateDescriptor.ts';
import { TaskThread } from '../../platform/TaskThread.ts';
import { refusal } from '../../utils/errors.ts';
import { SerialQueue } from '../../utils/turns/SerialQueue.ts';
import type { AccountFolders } from '../templates/AccountFolders.ts';
import { discard, hiddenFolder, moveIntoPlace, taken } from '../templates/customTemplates.ts';
import type { OgrafCatalogService } from '../templates/OgrafCatalogService.ts';
import type { authoringTasks, Staged } from './authoringTasks.ts';

export interface OgrafCreateResult {
  /** The graphic's folder. */
  slug: string;
  /** Of a drawn graphic: whether an earlier save was replaced. */
  updated?: boolean;
  descriptor: PublicDescriptor<TemplateDescriptor>;
}

/** Puts graphics that are made here among the templates of their scope. They appear whole, or not at all. */
export class OgrafCreateService {
  private readonly saves = new SerialQueue();
  private readonly thread = new TaskThread<typeof authoringTasks>(new URL('./authoring-worker.ts', import.meta.url), {
    name: 'graphic authoring',
  });

  constructor(
    private readonly catalog: OgrafCatalogService,
    private readonly folders: AccountFolders,
  ) {}

  /** From the short form; it never replaces anything. The form may be given as the pieces of its request. */
  async create(scopeId: string, form: unknown): Promise<OgrafCreateResult> {
    const { slug, descriptor } = await this.install(scopeId, 'stageForm', form);
    return { slug, descriptor };
  }

  /** From a designer's document, which may be given in the same way. */
  async createDesigner(scopeId: string, request: unknown): Promise<OgrafCreateResult> {
    const { slug, replaces, descriptor } = await this.install(scopeId, 'stageDesign', request);
    return { slug, updated: replaces, descriptor };
  }

  private install(scopeId: string, task: keyof typeof authoringTasks, request: unknown) {
    const scopeFolder = join(this.catalog.userTemplatesRoot, scopeId);
    return this.saves.run(scopeId, async () => {
      const staging = hiddenFolder(scopeFolder, 'ograf-create', 'install');
      try {
        const staged = await this.thread.handOver(task, { scopeId, scopeFolder, staging }, request);
        const descriptor = await this.describe(scopeId, staged, staging);
        // What is staged lies there already.
        await this.folders.store(scopeFolder, 0, async () => {
          // An upload may have brought one of that name meanwhile.
          if (!staged.replaces && existsSync(join(scopeFolder, staged.slug))) throw taken(staged.slug);
          await moveIntoPlace(staging, scopeFolder, staged.slug);
        });
        return { ...staged, descriptor };
      } catch (error) {
        await discard(staging);
        throw error;
      }
    });
  }

  /** What the catalog will say of the graphic in its place. */
  private async describe(scopeId: string, { slug }: Staged, staging: string) {
    const descriptor = await this.catalog.describeManifest(join(staging, 'manifest.ograf.json'), {
      source: 'user',
      ownerId: scopeId,
      publicRoot: `/UserTemplates/${encodeURIComponent(scopeId)}`,
      relativeManifest: `${slug}/manifest.ograf.json`,
    });
    if (descriptor.format === 'ograf-v1') return toPublicTemplateDescriptor(descriptor);
    const issues = descriptor.validation.issues.map(({ message }) => message).join(' ');
    const message = `Generated template failed OGRAPH validation: ${issues}`;
    // What can't even be read has grown too large.
    throw descriptor.format === 'invalid' ? refusal(message, 413) : new Error(message);
  }
}
