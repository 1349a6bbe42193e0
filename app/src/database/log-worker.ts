import { workerData } from 'node:worker_threads';
import { openSecondConnection } from './openSecondConnection.ts';

// SQLite writes into a log first. This thread moves it into the database file and waits for the disk, so that the main
// loop doesn't have to.

const INTERVAL_MS = 1000;

const db = openSecondConnection(workerData);
let moved: unknown;

setInterval(() => {
  const written = db.pragma('data_version', { simple: true });
  if (written !== moved) db.pragma('wal_checkpoint(PASSIVE)');
  moved = written;
}, INTERVAL_MS);
