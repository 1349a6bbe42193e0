import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SchemaOptions } from '../../ograf/OfficialSchema.ts';
import { entriesOf, filesBelow } from '../../utils/files/filesBelow.ts';
import { isRecord } from '../../utils/looseValues.ts';
import { OGRAF_V1_SCHEMA_URL, type OgrafValidationService, type ValidationReport } from './OgrafValidationService.ts';
import { type ArchiveEntry, type ArchiveLimits, checkEntries, isJunk, unpackTemplate } from './packageArchive.ts';

/** Whoever brings a package is told of so many. */
export const SHOWN_FAULTS = 8;

export type PackageMode = 'ograf-v1' | 'torva-legacy' | 'invalid';

/** What an uploaded package holds. Whoever asked for it calls `cleanup` in the end. */
export interface PackageInspection {
  stagingRoot: string;
  /** The folder with the package's content: the one folder that wraps everything, or the staging folder. */
  contentRoot: string;
  mode: PackageMode;
  /** Without the manifests themselves: thousands of them would fill the memory. Those after the last fault shown are left out. */
  reports: Omit<ValidationReport, 'manifest'>[];
  manifestPaths: string[];
  htmlPaths: string[];
  packageIssues: string[];
  cleanup(): Promise<void>;
}

const BROKEN_PROMISE = 'The ZIP claims OGRAPH v1 compatibility but one or more graphics failed validation.';
const NO_TEMPLATE = 'The ZIP contains neither a valid OGRAPH v1 Graphic nor a legacy Torva HTML template.';

/** Opens template packages aside and says whether they may be installed. */
export class OgrafPackageService {
  private readonly limits: ArchiveLimits;

  constructor(
    private readonly validation: OgrafValidationService,
    { maxEntries = 2000, maxUncompressedBytes = 250 * 1024 * 1024 }: Partial<ArchiveLimits> = {},
  ) {
    this.limits = { maxEntries, maxUncompressedBytes };
  }

  validateEntries(entries: ArchiveEntry[]): void {
    checkEntries(entries, this.limits);
  }

  async inspectBuffer(fileData: Buffer, options: SchemaOptions = {}): Promise<PackageInspection> {
    const stagingRoot = await mkdtemp(join(tmpdir(), 'torva-template-'));
    const cleanup = () => rm(stagingRoot, { recursive: true, force: true }).catch(() => {});
    try {
      const check = (entries: ArchiveEntry[]) => this.validateEntries(entries);
      await unpackTemplate(fileData, stagingRoot, check, this.limits.maxEntries);
      return { stagingRoot, cleanup, ...(await this.inspectFolder(await contentRootOf(stagingRoot), options)) };
    } catch (error) {
      await cleanup();
      throw error;
    }
  }

  private async inspectFolder(contentRoot: string, options: SchemaOptions) {
    const files = await filesBelow(contentRoot, isJunk);
    const manifestPaths = files.filter((path) => path.endsWith('.ograf.json'));
    const htmlPaths = files.filter((path) => path.endsWith('.html'));
    const reports: PackageInspection['reports'] = [];
    let claimsOgraf = false;
    let faults = 0;
    for (const path of manifestPaths) {
      if (claimsOgraf && faults >= SHOWN_FAULTS) break; // it is refused, and nobody is told of more
      const { manifest, ...report } = await this.validation.validatePackage(path, options);
      reports.push(report);
      faults += report.issues.filter(({ level }) => level === 'error').length;
      claimsOgraf ||= isRecord(manifest) && manifest.$schema === OGRAF_V1_SCHEMA_URL;
    }
    const mode = modeOf(claimsOgraf, reports, htmlPaths.length > 0);
    const packageIssues = mode === 'invalid' ? [claimsOgraf ? BROKEN_PROMISE : NO_TEMPLATE] : [];
    return { contentRoot, mode, reports, manifestPaths, htmlPaths, packageIssues };
  }
}

function modeOf(claimsOgraf: boolean, reports: PackageInspection['reports'], hasPages: boolean): PackageMode {
  if (claimsOgraf) return reports.every(({ strict }) => strict) ? 'ograf-v1' : 'invalid';
  return hasPages ? 'torva-legacy' : 'invalid';
}

async function contentRootOf(stagingRoot: string): Promise<string> {
  const [first, ...others] = entriesOf(stagingRoot);
  return first?.isDirectory() && others.length === 0 ? join(stagingRoot, first.name) : stagingRoot;
}
