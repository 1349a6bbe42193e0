import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { config } from '../config/index.ts';

const DOWNLOADS = join(config.paths.base, 'web/public/downloads');

/** For the page templates: what isn't there is said so beside its link. Asked each time, since files come while we run. */
export const hasDownload = (file: string) => existsSync(join(DOWNLOADS, file));
