import type { Server as HttpServer } from 'node:http';
import { isDesktopRuntime } from './config/index.ts';
import type { DatabaseService } from './database/DatabaseService.ts';
import { wakeStarter } from './ffmpeg/starter.ts';
import { removeLeftUploads } from './middleware/uploads.ts';
import { removeLeftExports } from './services/export/exportFolder.ts';
import { removeLeftTransfers } from './services/media/transferMedia.ts';
import { AccountFolders } from './services/templates/AccountFolders.ts';
import { messageOf } from './utils/errors.ts';

/** Only some requests need these. At the start they would delay the first answer, on air hold up the outputs. */
const LATE_MODULES = ['undici', 'ajv/dist/2020.js', 'atem-connection'];
/** A desktop loads these with its first mail: hardly anybody writes from there. */
const MAIL_MODULES = ['nodemailer', 'imapflow'];

export function startTheRestAfterTheFirstAnswer(server: HttpServer, database: DatabaseService): void {
  server.once('request', (_request, response) => {
    response.once('close', () => {
      wakeStarter();
      database.waitForDiskAside();
      void removeLeftovers(database);
      const late = isDesktopRuntime() ? LATE_MODULES : [...LATE_MODULES, ...MAIL_MODULES];
      void Promise.allSettled(late.map((name) => import(name)));
    });
  });
}

/** The server may end with its first answer: then there is no database any more. */
const removeLeftFolders = async (database: DatabaseService) => new AccountFolders(database.getDb()).removeLeft();

/** What a system that was killed left can be gigabytes. */
async function removeLeftovers(database: DatabaseService): Promise<void> {
  const removals = await Promise.allSettled([
    removeLeftUploads(),
    removeLeftTransfers(),
    removeLeftExports(),
    removeLeftFolders(database),
  ]);
  for (const removal of removals) {
    if (removal.status === 'rejected')
      console.warn('[Files] What was left half done stays:', messageOf(removal.reason));
  }
}
