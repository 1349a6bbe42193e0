import { accountIndexes, accountTables } from './accounts.ts';
import { mailIndexes, mailTables } from './mail.ts';
import { mediaIndexes, mediaTables } from './media.ts';
import { rundownIndexes, rundownTables } from './rundowns.ts';
import { settingsIndexes, settingsTables } from './settings.ts';

export const tables = [accountTables, settingsTables, rundownTables, mediaTables, mailTables].join('');

/** Made after the migrations: an older table may still lack the columns that its indexes name. */
export const indexes = [accountIndexes, settingsIndexes, rundownIndexes, mediaIndexes, mailIndexes].join('');
