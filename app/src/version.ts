import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { config } from './config/index.ts';

/** Of the application package. */
export const version: string = JSON.parse(readFileSync(join(config.paths.base, '..', 'package.json'), 'utf8')).version;
