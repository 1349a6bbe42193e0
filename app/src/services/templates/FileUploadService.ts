/*
 * Takes in template packages, fonts and logos, and keeps them in folders by scope or user. A
 * package is inspected first, then placed within the room that AccountFolders allows, and at last
 * scanned in its new place to tell the caller what it holds. Fonts are plain files under the same
 * room count, apart from those of guests, who share one limit checked here. Logos are kept twice,
 * in the database and as files: the database leads, and checkLogo makes a missing copy on either
 * side again.
 */
import { existsSync, mkdirSync, statSync } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { dirname, join, parse } from 'node:path';
import { config } from '../../config/index.ts';
import type { Connection } from '../../database/connection.ts';
import { GUEST_USER_ID } from '../../database/guestRows.ts';
import type { ValidationIssue } from '../../ograf/manifestRules.ts';
import type { AnyDescriptor, TemplateDescriptor } from '../../ograf/TemplateDescriptor.ts';
import { LogoRepository, type LogoType } from '../../repositories/settings/LogoRepository.ts';
import { refusal } from '../../utils/errors.ts';
import { plainFileName } from '../../utils/files/fileNames.ts';
import { entriesOf } from '../../utils/files/filesBelow.ts';
import { replaceFile } from '../../utils/files/onDisk.ts';
import { sizeBelow } from '../../utils/files/storageRoom.ts';
import type { AccountFolders } from './AccountFolders.ts';
import { findCustomTemplate, finishInterrupted, placeTemplate, removeTemplate, taken } from './customTemplates.ts';
import { PLACEMENT_FILE } from './folderSettings.ts';
import type { OgrafCatalogService } from './OgrafCatalogService.ts';
import {
  type OgrafPackageService,
  type PackageInspection,
  type PackageMode,
  SHOWN_FAULTS,
} from './OgrafPackageService.ts';
import { whyUnlisted } from './templateFolders.ts';
import { readLoosely } from './templateMetadata.ts';
import { deleteFont, type FontEntry, listFonts, saveFont } from './userFonts.ts';

export interface TemplateUploadResult {
  template_name: string;
  message: string;
  format: PackageMode;
  /** The first conforming graphic, else the first one. */
  manifest: Partial<Pick<TemplateDescriptor, 'id' | 'name' | 'version' | 'main'>>;
  placement: unknown;
  graphics: Partial<TemplateDescriptor>[];
}

const GUESTS_ROOM = 50 * 1024 * 1024;
/** An empty file takes its place in every list. */
const LEAST_ROOM = 100 * 1024;

/** What users bring along: template packages, fonts and logos. */
export class FileUploadService {
  private readonly logos: LogoRepository;

  constructor(
    connection: Connection,
    private readonly packages: OgrafPackageService,
    private readonly catalog: OgrafCatalogService,
    private readonly folders: AccountFolders,
    private readonly paths: Pick<typeof config.paths, 'fonts' | 'logos' | 'userTemplates'> = config.paths,
  ) {
    this.logos = new LogoRepository(connection);
    for (const folder of [paths.fonts, paths.logos, paths.userTemplates]) mkdirSync(folder, { recursive: true });
    // Not awaited, as a constructor can't wait: calls may come in while it still runs.
    void finishInterrupted(paths.userTemplates);
  }

  /** The package's file name names the template; one of that name is replaced, if it may be, when the new one is good. */
  async uploadTemplate(
    scopeId: string,
    filename: string,
    fileData: Buffer,
    mayReplace = true,
  ): Promise<TemplateUploadResult> {
    if (!/\.zip$/i.test(filename)) throw refusal('Only .zip files are allowed');
    const inspection = await this.packages.inspectBuffer(fileData);
    try {
      if (inspection.mode === 'invalid') throw refusal(refusalOf(inspection));
      // A package can be valid and still hold nothing that a list would show, so this is asked
      // before anything is placed.
      const unlisted = await whyUnlisted(inspection.contentRoot, this.catalog);
      if (unlisted) throw refusal(`Nobody would find a template of this package: ${unlisted}`);
      // Clock.zip becomes Clock; when nothing usable is left of a name, the time in milliseconds
      // makes one.
      const name = plainFileName(parse(filename).name) || `template_${Date.now()}`;
      const scopeFolder = join(this.paths.userTemplates, scopeId);
      // The size counted is that of the unpacked content, not of the zip. The scope folder is
      // handed over because store reads the account or team from its last part.
      const folder = await this.folders.store(scopeFolder, await sizeBelow(inspection.contentRoot), async () => {
        // Checked in the callback, right before placing and with no wait between, so that a
        // template that appeared during the inspection is seen.
        if (!mayReplace && existsSync(join(scopeFolder, name))) throw taken(name);
        return placeTemplate(inspection.contentRoot, scopeFolder, name);
      });
      // The await holds the cleanup back until the description is done; a bare return would start
      // it at once.
      return await this.describeUpload(scopeId, name, folder, inspection.mode);
    } finally {
      await inspection.cleanup();
    }
  }

  private async describeUpload(scopeId: string, name: string, folder: string, format: PackageMode) {
    const publicRoot = `/UserTemplates/${encodeURIComponent(scopeId)}/${encodeURIComponent(name)}`;
    // Scans the folder in its final place, together with the public path that belongs to it, not
    // the unpacked content that is about to be cleaned up.
    const found = await this.catalog.scanRoot(folder, { source: 'user', ownerId: scopeId, publicRoot });
    // When the scan finds nothing, primary is undefined and the manifest in the answer stays
    // empty.
    const primary = asGraphic(found.find((one) => one.format === 'ograf-v1') ?? found[0]);
    return {
      template_name: name,
      message: `Template "${name}" uploaded successfully`,
      format,
      manifest: primary ? { id: primary.id, name: primary.name, version: primary.version, main: primary.main } : {},
      placement: readLoosely(join(folder, PLACEMENT_FILE)),
      graphics: found.map((one) => {
        const { id, name, version, format, manifestUrl, validation } = asGraphic(one)!;
        return { id, name, version, format, manifestUrl, validation };
      }),
    } satisfies TemplateUploadResult;
  }

  /** Tells the name of the folder that is gone. */
  async deleteTemplate(scopeId: string, templateName: string): Promise<string> {
    const scopeFolder = join(this.paths.userTemplates, scopeId);
    const template = findCustomTemplate(scopeFolder, templateName);
    await removeTemplate(scopeFolder, template);
    // Comes after the removal, since the folder is counted anew and must be smaller by then.
    await this.folders.shrunk(scopeFolder);
    return template.name;
  }

  async saveFont(userId: number, filename: string, data: Buffer): Promise<FontEntry> {
    const folder = this.fontFolder(userId);
    const save = () => saveFont(folder, filename, data);
    // Guests have one common limit for fonts and logos, so their fonts don't go through the room
    // of an account.
    if (userId !== GUEST_USER_ID) return this.folders.store(folder, data.length, save);
    this.requireRoomForGuests(data);
    return save();
  }

  /** Anybody may be a guest, and they never tidy up. */
  private requireRoomForGuests(data: Buffer): void {
    const folders = [this.fontFolder(GUEST_USER_ID), join(this.paths.logos, `user_${GUEST_USER_ID}`)];
    const files = folders.flatMap((folder) => entriesOf(folder).map(({ name }) => join(folder, name)));
    // Small files count as 100 KiB, so 512 of them fill the 50 MiB; with 511 there, a new file may
    // have up to 102,400 bytes. A file that vanished since the listing counts as the least too,
    // instead of failing the upload.
    const sizes = files.map((file) => Math.max(LEAST_ROOM, statSync(file, { throwIfNoEntry: false })?.size ?? 0));
    const used = sizes.reduce((sum, size) => sum + size, data.length);
    if (used > GUESTS_ROOM) throw refusal('There is no room left for fonts and logos of guests', 413);
  }

  listFonts(userId: number): Promise<FontEntry[]> {
    return listFonts(this.fontFolder(userId));
  }

  async deleteFont(userId: number, font: Partial<FontEntry>): Promise<void> {
    const folder = this.fontFolder(userId);
    await deleteFont(folder, font);
    await this.folders.shrunk(folder);
  }

  async saveLogo(userId: number, type: unknown, data: Buffer): Promise<string> {
    const logoType = requireLogoType(type);
    if (userId === GUEST_USER_ID) this.requireRoomForGuests(data);
    // The database comes first: if writing the file fails, the row is there and checkLogo can
    // write the file later.
    this.logos.save(userId, logoType, data);
    await this.writeLogo(userId, logoType, data);
    return logoUrl(logoType);
  }

  private async writeLogo(userId: number, type: LogoType, data: Buffer): Promise<void> {
    const file = this.logoFile(userId, type);
    await mkdir(dirname(file), { recursive: true });
    await replaceFile(file, data);
  }

  async checkLogo(userId: number, type: unknown): Promise<{ exists: boolean; url?: string; error?: string }> {
    // A wrong type is answered here and not thrown, unlike in saveLogo and deleteLogo.
    if (!isLogoType(type)) return { exists: false, error: 'Invalid logo type' };
    const logo = await this.getLogo(userId, type);
    if (!logo) return { exists: false };
    // Render pages load the file, which is missing where only the database was brought along.
    if (!existsSync(this.logoFile(userId, type))) await this.writeLogo(userId, type, logo.data);
    return { exists: true, url: logoUrl(type) };
  }

  /** The database has the logo; a file found alone is from before, and moves there. */
  async getLogo(userId: number, type: unknown): Promise<{ data: Buffer; mimeType: string } | null> {
    if (!isLogoType(type)) return null;
    const row = this.logos.find(userId, type);
    if (row) return { data: row.data, mimeType: row.mime_type || 'image/png' };
    const data = await readFile(this.logoFile(userId, type)).catch(() => null);
    if (!data) return null;
    try {
      this.logos.save(userId, type, data);
    } catch {
      // The file stays where it is and serves as well.
    }
    return { data, mimeType: 'image/png' };
  }

  async deleteLogo(userId: number, type: unknown): Promise<void> {
    const logoType = requireLogoType(type);
    this.logos.delete(userId, logoType);
    // Both copies must go: getLogo would take a file left behind for an old logo and save it to
    // the database again.
    await rm(this.logoFile(userId, logoType), { force: true });
  }

  private fontFolder(userId: number): string {
    // AccountFolders.store reads the owner from this last part of the path, so its form must stay
    // what keeperNamed understands.
    return join(this.paths.fonts, `user_${userId}`);
  }

  private logoFile(userId: number, type: LogoType): string {
    // Callers check the type first, so the name is logo_white.png or logo_rgb.png, whatever kind
    // of image the data is.
    return join(this.paths.logos, `user_${userId}`, `logo_${type}.png`);
  }
}

const isLogoType = (type: unknown): type is LogoType => type === 'white' || type === 'rgb';
const logoUrl = (type: LogoType) => `/api/logos/file/${type}`;

function requireLogoType(type: unknown): LogoType {
  if (isLogoType(type)) return type;
  throw refusal('Invalid logo type');
}

/** A manifest that can't be read has none of the members. */
const asGraphic = (descriptor: AnyDescriptor | undefined) => descriptor as Partial<TemplateDescriptor> | undefined;

function refusalOf({ packageIssues, reports }: PackageInspection): string {
  const errors = reports.flatMap(({ issues }) => issues).filter(({ level }) => level === 'error');
  // Faults of the package itself are told in full, before these; errors of the manifests are cut
  // to the first SHOWN_FAULTS, and one without a path is shown at the root, as /.
  const told = errors.slice(0, SHOWN_FAULTS).map(({ path, message }: ValidationIssue) => `${path || '/'}: ${message}`);
  return [...packageIssues, ...told].join(' ');
}
