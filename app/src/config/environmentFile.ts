import { existsSync, readFileSync } from 'node:fs';
import { parseEnv } from 'node:util';

/** Completes the environment from `.env` in the working folder; variables that are set already win. */
if (existsSync('.env')) {
  for (const [name, value] of Object.entries(parseEnv(readFileSync('.env', 'utf8')))) process.env[name] ??= value;
}
