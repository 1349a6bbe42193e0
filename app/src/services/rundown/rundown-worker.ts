import { workerData } from 'node:worker_threads';
import { openSecondConnection } from '../../database/openSecondConnection.ts';
import { answerTasks } from '../../platform/answerTasks.ts';
import { PlaylistRepository } from '../../repositories/rundown/PlaylistRepository.ts';
import { SchedulerService } from '../scheduler/SchedulerService.ts';
import type { ReadingTasks } from './RundownReader.ts';
import { readRundown } from './readRundown.ts';

const db = openSecondConnection(workerData);
const rows = new PlaylistRepository(db);
const calendars = new SchedulerService(db);

const tasks: ReadingTasks = {
  // Whoever changes a rundown repairs it, too: here its rows may be older than what is stored by now.
  rundown: (rundown) => Buffer.from(JSON.stringify(readRundown(rows, rundown, { repairs: false }))),
  calendar: (scope, request) => calendars.answer(scope, request),
};
answerTasks(tasks);
