import { readFileSync } from 'node:fs';
import { config } from '../config/index.ts';
import { codeOf, messageOf } from '../utils/errors.ts';
import { replaceFileSync, setAside } from '../utils/files/onDisk.ts';
import { isRecord } from '../utils/looseValues.ts';

export type SettingsDocument = Record<string, unknown>;

/** The global settings document `config.json`, kept in memory and written back whole. */
export class ConfigService {
  private cached: SettingsDocument | null = null;

  constructor(private readonly path = config.paths.config) {}

  /** For readers: templates and colours must be there also while nobody can read the document. */
  getConfig(): SettingsDocument {
    try {
      this.cached ??= this.loadConfig();
      return this.cached;
    } catch (error) {
      console.error(`[ConfigService] Error loading config: ${messageOf(error)}`);
      return {};
    }
  }

  /** For who writes it: one that can't be read now is whole, and fails here before it is replaced. */
  loadConfig(): SettingsDocument {
    let text: string;
    try {
      text = readFileSync(this.path, 'utf8');
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return {};
      throw error;
    }
    try {
      const document: unknown = JSON.parse(text);
      if (isRecord(document)) return document;
      throw new Error('the document is no object');
    } catch (error) {
      console.error(`[ConfigService] Error loading config: ${messageOf(error)}`);
      console.error(`[ConfigService] The broken file was kept as ${setAside(this.path)}`);
      return {};
    }
  }

  saveConfig(document: SettingsDocument): void {
    try {
      replaceFileSync(this.path, JSON.stringify(document, null, 2));
    } catch (error) {
      console.error(`[ConfigService] Error saving config: ${messageOf(error)}`);
      throw error;
    }
    this.cached = document;
  }

  reload(): void {
    this.cached = null;
  }
}
