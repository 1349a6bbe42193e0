/*
 * Builds the list of templates for a user and a scope, and keeps the order in which the user wants
 * them. System entries come from one reading that is kept as a promise until loadTemplateCache
 * runs again, while a scope's folder is read anew for each list. Both parts are joined, sorted by
 * the saved order and only then given the user's buckets. The order comes from the user's own
 * settings or, where these hold none, from the shared configuration.
 */
import { join } from 'node:path';
import type { Connection } from '../../database/connection.ts';
import { type AnyDescriptor, type PublicDescriptor, withoutPaths } from '../../ograf/TemplateDescriptor.ts';
import { SettingsRepository } from '../../repositories/settings/SettingsRepository.ts';
import { isRefusal, messageOf } from '../../utils/errors.ts';
import type { ConfigService } from '../ConfigService.ts';
import type { BucketInfo, BucketService } from './BucketService.ts';
import type { OgrafCatalogService } from './OgrafCatalogService.ts';
import type { TemplateEntry } from './templateEntries.ts';
import { readTemplates } from './templateFolders.ts';

export interface Template extends Omit<TemplateEntry, 'templateDescriptor'> {
  isLivinghold: boolean;
  bucket: BucketInfo | null;
  templateDescriptor: PublicDescriptor<AnyDescriptor> | null;
}

/** The list of graphics that an operator can put into a rundown. */
export class TemplateService {
  private templateCache: Promise<TemplateEntry[]> | null = null;
  /**
   * Scope folders are read for each list, so without this memory the same messages would be logged
   * every time.
   */
  private readonly announced = new Set<string>();
  private readonly settings: SettingsRepository;

  constructor(
    private readonly configService: ConfigService,
    connection: Connection,
    private readonly buckets: BucketService,
    private readonly catalog: OgrafCatalogService,
  ) {
    this.settings = new SettingsRepository(connection);
  }

  /** The system's templates and those of the scope, in the user's order and with the user's buckets. */
  async getTemplates(userId: number | null = null, templateScopeId: string | null = null): Promise<Template[]> {
    // A copy: what a caller does with its list never reaches anybody else's.
    const system = structuredClone(await (this.templateCache ?? this.loadTemplateCache()));
    const custom = templateScopeId === null ? [] : await this.loadUserTemplates(templateScopeId);
    const bucketOf = this.buckets.bucketFinder(userId);
    // The sort is stable, so among templates that the order doesn't name the system's stay before
    // the scope's.
    return this.applyTemplateOrder([...system, ...custom], userId).map((entry) => asListed(entry, bucketOf));
  }

  /** Concurrent callers share one reading of the folder; a failed one is forgotten. */
  loadTemplateCache(): Promise<TemplateEntry[]> {
    const loading = this.readSystemTemplates();
    this.templateCache = loading;
    // This handler only clears the cache; the caller still gets the rejection through the returned
    // promise.
    loading.catch(() => {
      // A later reload may have put its own promise here, and the failure of an older reading must
      // not drop that one.
      if (this.templateCache === loading) this.templateCache = null;
    });
    return loading;
  }

  /**
   * The new promise replaces the old one at once, so lists requested meanwhile wait for the new
   * reading.
   */
  async reloadCache(): Promise<void> {
    await this.loadTemplateCache();
  }

  private async readSystemTemplates(): Promise<TemplateEntry[]> {
    const root = {
      path: this.catalog.templatesRoot,
      source: 'system' as const,
      ownerId: null,
      publicRoot: '/templates',
      prefix: '',
    };
    const templates = await readTemplates(root, this.catalog);
    this.announce(templates, (folder) => `Detected Ograf standard template: ${folder}`);
    console.log(`[TemplateService] Cached ${templates.length} templates`);
    return templates;
  }

  /**
   * Only the public root is encoded, being part of a URL: the scope "team 1" gives
   * /UserTemplates/team%201 there, but UserTemplates/team 1/ as prefix.
   */
  async loadUserTemplates(scopeId: string): Promise<TemplateEntry[]> {
    const root = {
      path: join(this.catalog.userTemplatesRoot, scopeId),
      source: 'user' as const,
      ownerId: scopeId,
      publicRoot: `/UserTemplates/${encodeURIComponent(scopeId)}`,
      prefix: `UserTemplates/${scopeId}/`,
    };
    const templates = await readTemplates(root, this.catalog);
    this.announce(templates, (folder) => `Detected custom Ograf standard template: ${folder} (scope ${scopeId})`);
    return templates;
  }

  private announce(templates: TemplateEntry[], messageFor: (folder: string) => string): void {
    for (const { _manifest } of templates) {
      const message = _manifest?.folder && messageFor(_manifest.folder);
      if (!message || this.announced.has(message)) continue;
      this.announced.add(message);
      console.log(`[TemplateService] ${message}`);
    }
  }

  /** Those that the order names come first; the others follow as they were found. */
  applyTemplateOrder<Named extends { filename: string }>(templates: Named[], userId: number | null = null): Named[] {
    const places = new Map<unknown, number>();
    // The first mention of a name counts and places stay without gaps: b, a, b gives b 0 and a 1,
    // and a name that is not in the order gets 2.
    for (const filename of this.savedOrder(userId)) if (!places.has(filename)) places.set(filename, places.size);
    const placeOf = ({ filename }: Named) => places.get(filename) ?? places.size;
    return templates.toSorted((a, b) => placeOf(a) - placeOf(b));
  }

  /** A user's order is his own. Only a caller without an account changes the shared one. */
  saveTemplateOrder(order: unknown, userId: number | null = null): void {
    if (!userId) {
      this.configService.saveConfig({ ...this.configService.loadConfig(), template_order: order });
      return;
    }
    try {
      this.settings.keep(userId, 'template_order', order);
    } catch (error) {
      if (!isRefusal(error))
        console.error(`[TemplateService] Error saving template order to database: ${messageOf(error)}`);
      throw error;
    }
  }

  private savedOrder(userId: number | null): unknown[] {
    // An empty own order counts as none, so a user who saves an empty list gets the shared order
    // back.
    const own = userId ? this.ownOrder(userId) : [];
    const order = own.length > 0 ? own : this.configService.getConfig().template_order;
    return Array.isArray(order) ? order : [];
  }

  /**
   * Unreadable JSON costs the user only their own order: the empty result makes savedOrder fall
   * back to the shared one.
   */
  private ownOrder(userId: number): unknown[] {
    try {
      const order: unknown = JSON.parse(this.settings.get('user', userId, 'template_order') ?? '[]');
      return Array.isArray(order) ? order : [];
    } catch (error) {
      console.error(`[TemplateService] Error loading template order from database: ${messageOf(error)}`);
      return [];
    }
  }
}

function asListed(entry: TemplateEntry, bucketOf: (filename: string) => BucketInfo | null): Template {
  const bucket = bucketOf(entry.filename);
  // Case doesn't matter but spacing does: a bucket named LivingHold 2 matches, Living Hold
  // doesn't, and no bucket gives false.
  const isLivinghold = /livinghold/i.test(bucket?.bucket_name ?? '');
  return {
    ...entry,
    // Living Holds fill the frame, whatever their metadata says.
    ...(isLivinghold ? { defaultPlacement: '0,0,center' } : {}),
    isLivinghold,
    bucket,
    templateDescriptor: entry.templateDescriptor && withoutPaths(entry.templateDescriptor),
  };
}
