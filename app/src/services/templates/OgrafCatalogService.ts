/*
 * Finds the manifests below the template folders, has each examined and turns the outcome into a
 * descriptor, with web addresses where a public root is given. The system root and a scope's
 * folder go the same way: a scan describes one manifest after another, and the catalog puts the
 * system's first. Outcomes are remembered by absolute path and reused while the stamp of manifest
 * and module stays the same, so a repeated scan leaves unchanged graphics unread.
 */
import { basename, join, posix, relative, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { config } from '../../config/index.ts';
import {
  type AnyDescriptor,
  buildTemplateDescriptor,
  type TemplateSource,
  unreadableDescriptor,
} from '../../ograf/TemplateDescriptor.ts';
import { filesBelow } from '../../utils/files/filesBelow.ts';
import { LatestMap } from '../../utils/kept/LatestMap.ts';
import { type Examined, mainOf, stampOf } from './examineGraphic.ts';
import type { OgrafValidationService } from './OgrafValidationService.ts';

export interface DescribeOptions {
  source?: TemplateSource;
  ownerId?: string | null;
  /** Where the folder is served, such as "/templates". */
  publicRoot?: string;
  /** The manifest's path below the public root. */
  relativeManifest?: string;
}

const REMEMBERED_MANIFESTS = 2000;
/** Left out of every list, with all that is below. */
export const isHidden = (name: string) => name === '__MACOSX' || name === 'node_modules' || name.startsWith('.');

/** Finds the OGraf graphics of the template folders and says what each is. */
export class OgrafCatalogService {
  readonly templatesRoot: string;
  readonly userTemplatesRoot: string;
  private readonly examined = new LatestMap<string, Examined>(REMEMBERED_MANIFESTS);

  constructor(
    private readonly validation: OgrafValidationService,
    options: { templatesRoot?: string; userTemplatesRoot?: string } = {},
  ) {
    this.templatesRoot = options.templatesRoot ?? config.paths.templates;
    this.userTemplatesRoot = options.userTemplatesRoot ?? config.paths.userTemplates;
  }

  /** A manifest that can't be read has a descriptor that says so. */
  async describeManifest(manifestPath: string, options: DescribeOptions = {}): Promise<AnyDescriptor> {
    const path = resolve(manifestPath);
    const { source, ownerId } = options;
    const { manifest, issues, fault } = await this.examine(path);
    if (fault !== undefined) return unreadableDescriptor(path, source, fault);
    return buildTemplateDescriptor({
      manifest,
      manifestPath: path,
      source,
      ownerId,
      issues,
      ...urlsOf(path, manifest, options),
    });
  }

  async scanRoot(folder: string, options: DescribeOptions = {}): Promise<AnyDescriptor[]> {
    const descriptors: AnyDescriptor[] = [];
    // One manifest after another, with a turn of the event loop after each, so that a long scan
    // lets other work in between.
    for (const path of await filesBelow(folder, isHidden)) {
      // The ending must be in lower case: a file such as `CLOCK.OGRAF.JSON` is passed over.
      if (!path.endsWith('.ograf.json')) continue;
      descriptors.push(await this.describeManifest(path, { ...options, relativeManifest: relative(folder, path) }));
      await setImmediate();
    }
    return descriptors;
  }

  /** The system's graphics, then those of the scope. */
  async getCatalog(scopeId: string | null = null): Promise<AnyDescriptor[]> {
    const system = await this.scanRoot(this.templatesRoot, { source: 'system', publicRoot: '/templates' });
    return scopeId === null ? system : [...system, ...(await this.getScopeCatalog(scopeId))];
  }

  private getScopeCatalog(scopeId: string): Promise<AnyDescriptor[]> {
    return this.scanRoot(join(this.userTemplatesRoot, scopeId), {
      source: 'user',
      ownerId: scopeId,
      publicRoot: `/UserTemplates/${encodeURIComponent(scopeId)}`,
    });
  }

  /** Files that haven't changed aren't read again. */
  private async examine(path: string): Promise<Examined> {
    const known = this.examined.get(path);
    // The stamp covers the module found last time too, so a manifest that stayed the same is
    // examined again when its module changes.
    if (known && known.stamp === stampOf(path, known.modulePath)) return known;
    const examined = await this.validation.examine(path);
    // A rejected examination doesn't get here, so the next call tries anew.
    this.examined.set(path, examined);
    return examined;
  }
}

function urlsOf(path: string, manifest: unknown, { publicRoot, relativeManifest }: DescribeOptions) {
  if (publicRoot === undefined) return {};
  // `relative` gives backslashes on Windows, while `posix.dirname` splits at forward slashes.
  const place = (relativeManifest ?? basename(path)).replaceAll('\\', '/');
  const main = mainOf(manifest)?.replaceAll('\\', '/');
  // `main` counts from the manifest's folder: `Pack/a.ograf.json` with `js/g.mjs` gives
  // `Pack/js/g.mjs`.
  return {
    manifestUrl: publicUrl(publicRoot, place),
    mainUrl: main ? publicUrl(publicRoot, posix.join(posix.dirname(place), main)) : null,
  };
}

function publicUrl(publicRoot: string, path: string): string {
  // Encoded part by part, or the slashes would be encoded too: `News Desk/graphic.mjs` becomes
  // `News%20Desk/graphic.mjs`.
  const encoded = path
    .split(/[\\/]+/)
    .filter(Boolean)
    .map(encodeURIComponent);
  // A root of `/` would otherwise give `//a`.
  return [publicRoot, ...encoded].join('/').replace(/\/{2,}/g, '/');
}
