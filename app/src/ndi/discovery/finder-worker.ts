/*
 * Opens a finder on 'start' and sends the parent its list, first as 'ready' and then as 'sources'
 * after each look. Looks are set off both by an interval here and by 'refresh' messages. The flags
 * started and stopping only ever turn true, so a process serves one start and is done after a
 * stop.
 */
import { serializeError } from '../../utils/errors.ts';
import { limited } from '../../utils/looseValues.ts';
import type { NdiFinder } from '../binding.ts';
import { openParentChannel } from '../helperChannel.ts';
import { startBinding } from '../startBinding.ts';
import type { FinderCommand, FinderReport, NdiFinderConfig } from './finderMessages.ts';
import { sourceList } from './sources.ts';

// Owns the native finder, and tells the engine what it sees.

const DEFAULT_TIMEOUT_MS = 1000;

let finder: NdiFinder | undefined;
let timer: NodeJS.Timeout | undefined;
let timeoutMs = DEFAULT_TIMEOUT_MS;
let started = false;
let stopping = false;

const parent = openParentChannel<FinderCommand, FinderReport>(
  { uncaught: 'NDI_DISCOVERY_UNCAUGHT', rejection: 'NDI_DISCOVERY_REJECTION' },
  (message) => {
    if (message.type === 'start') void start(message.config);
    if (message.type === 'refresh') void look();
    if (message.type === 'stop') stop();
  },
);

const report = (message: FinderReport) => {
  if (!stopping) parent.post(message);
};

async function start(config: NdiFinderConfig): Promise<void> {
  if (started) return;
  // Set before the first await, so a second 'start' can't open another finder meanwhile.
  started = true;
  // A timeout of 0 counts as not given.
  timeoutMs = limited(config.timeoutMs || undefined, 0, 30_000, DEFAULT_TIMEOUT_MS);
  try {
    const binding = await startBinding(config.modulePath ?? '');
    finder = await binding.find({ showLocalSources: true });
    report({ type: 'ready', sources: sourceList(finder.sources()) });
    timer = setInterval(() => void look(), timeoutMs);
  } catch (error) {
    if (!stopping) parent.fatal(error, 'NDI_DISCOVERY_START_FAILED');
  }
}

/** Waits until the list changes or the time is over, and tells it. */
async function look(): Promise<void> {
  // A refresh that comes before the finder is open is dropped; 'ready' brings the first list
  // anyway.
  if (!finder || stopping) return;
  try {
    await finder.wait(timeoutMs);
    report({ type: 'sources', sources: sourceList(finder.sources()) });
  } catch (error) {
    report({ type: 'error', error: serializeError(error, 'NDI_DISCOVERY_FAILED') });
  }
}

function stop(): void {
  if (stopping) return;
  stopping = true;
  clearInterval(timer);
  // Posted directly, because report() is silent once stopping is set.
  parent.post({ type: 'stopped' });
  parent.exitSoon(0);
}
