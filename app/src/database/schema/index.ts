import { accountIndexes, accountTables } from './accounts.ts';
import { keptIndexes } from './kept.ts';
import { mailIndexes, mailTables } from './mail.ts';
import { mediaIndexes, mediaTables } from './media.ts';
import { rundownIndexes, rundownTables } from './rundowns.ts';
import { settingsIndexes, settingsTables } from './settings.ts';

const scripts = {
  accounts: accountTables,
  settings: settingsTables,
  rundowns: rundownTables,
  'media lists': mediaTables,
  mails: mailTables,
};

export const tables = Object.values(scripts).join('');

/** The names of the tables, by what is in them. */
export const areas: Record<string, string[]> = Object.fromEntries(
  Object.entries(scripts).map(([area, script]) => [
    area,
    [...script.matchAll(/EXISTS (\w+)/g)].map(([, name]) => name!),
  ]),
);

/** Made after the migrations: an older table may still lack the columns that its indexes name. */
export const indexes = [accountIndexes, settingsIndexes, rundownIndexes, mediaIndexes, mailIndexes, keptIndexes].join(
  '',
);
