/*
 * Switches the stream of a TriCaster and selects its presets through HTTP shortcuts, and reads
 * back whether it streams. Commands pass through sendShortcut(), which turns a refusal into a
 * ServiceError; state comes from getStreamingStatus(). Starting and stopping joins the two: one
 * command, then repeated reads until the reported state matches. Configurations can be validated
 * here but not changed, and the capabilities say so.
 */
import { setTimeout } from 'node:timers/promises';
import type { StreamingOverview, StreamingStatus } from '../../../shared/switchers.ts';
import { parse } from '../../parser/parse.ts';
import { ServiceError } from '../../utils/errors.ts';
import { asText, numericReading, recordOf } from '../../utils/looseValues.ts';
import type { TricasterConnection } from './TricasterConnectionService.ts';
import { fetchTricaster } from './transport.ts';

const SHORTCUT = { timeoutMs: 5000, maxBytes: 1024 * 1024 };
const STATUS = { timeoutMs: 5000, maxBytes: 2 * 1024 * 1024 };
const ENCODERS = [1, 2, 3];
/**
 * With 250 ms between them, five reads give the device one second of pauses, plus the time of the
 * requests, to reach the new state.
 */
const STATUS_READS = 5;
const BETWEEN_READS_MS = 250;

/** What the shortcuts of a TriCaster can do for its stream. */
const CAPABILITIES: StreamingOverview['capabilities'] = {
  readConfigurations: false,
  create: false,
  update: false,
  delete: false,
  protocols: [],
  encodingProfiles: [],
  selectPreset: true,
  startStop: true,
  encoders: ENCODERS,
};
const NOTICE =
  'TriCaster does not expose native destination editing. Create destinations on TriCaster, then select the existing preset and encoder here.';

/** The stream that a TriCaster sends out by itself: on, off, and which of its presets it uses. */
export class TriCasterStreamingService {
  /**
   * The waiting can be replaced, so that the repeated reads can be run without real delays.
   */
  constructor(private readonly pause: (ms: number) => Promise<unknown> = (ms) => setTimeout(ms)) {}

  async getStreamingConfigurations(connection: TricasterConnection): Promise<Omit<StreamingOverview, 'success'>> {
    const status = await this.getStreamingStatus(connection);
    return { configurations: [], status, capabilities: CAPABILITIES, notice: NOTICE };
  }

  /** Where its streams go is set up on the TriCaster alone. */
  refuseConfiguration(): never {
    throw streamingError(
      'The connected TriCaster does not expose a documented API for changing native Streaming / Encoding configurations. No changes were sent to the device.',
      'TRICASTER_STREAMING_CONFIGURATION_UNSUPPORTED',
      501,
    );
  }

  async selectStreamingPreset(connection: TricasterConnection, body: Record<string, unknown>) {
    const name = asText(body.name).trim();
    if (!name) throw streamingError('Existing TriCaster preset name is required.', 'INVALID_STREAM_PRESET');
    const encoder = numericReading(body.encoder);
    // The list holds numbers and includes() converts nothing, so the text '2' has to become 2 on
    // the line before. A value like 1.5 is a number but not in the list.
    if (!ENCODERS.includes(encoder)) throw streamingError('Encoder must be 1, 2 or 3.', 'INVALID_STREAM_ENCODER');
    await sendShortcut(connection, 'toggle_streaming_preset', [
      ['ID', asText(body.id).trim()],
      ['name', name],
      ['selected', 'true'],
      ['encoder', String(encoder)],
    ]);
    // Here the accepted shortcut is the confirmation; unlike in setStreamingActive(), no state is
    // read back.
    return { selected: true, name, encoder, deviceConfirmed: true };
  }

  /** Done when the TriCaster says that it streams, or that it doesn't. */
  async setStreamingActive(connection: TricasterConnection, active: boolean) {
    await sendShortcut(connection, 'streaming_toggle', [['value', active ? '1' : '0']]);
    for (let read = 1; read <= STATUS_READS; read += 1) {
      if (read > 1) await this.pause(BETWEEN_READS_MS);
      // A failing read ends the loop with its own error; only a state that differs is asked for
      // again.
      const status = await this.getStreamingStatus(connection);
      // An unreported state is null and equals neither true nor false, so it can't confirm a stop.
      if (status.active === active) return { ...status, deviceConfirmed: true };
    }
    throw streamingError(
      'TriCaster accepted the command but did not confirm the requested streaming state.',
      'TRICASTER_STREAM_STATE_UNCONFIRMED',
      502,
    );
  }

  private async getStreamingStatus(connection: TricasterConnection): Promise<StreamingStatus> {
    const answer = await fetchTricaster(connection, '/v1/dictionary?key=shortcut_states', STATUS);
    // Both refusals become 401 with one code, so callers have a single case for wrong credentials.
    if ([401, 403].includes(answer.status)) {
      throw streamingError('TriCaster authentication failed.', 'TRICASTER_AUTH_FAILED', 401);
    }
    if (!answer.ok) throw streamingError('TriCaster streaming status is unavailable.', 'TRICASTER_UNREACHABLE', 502);
    const active = await parse('streamingActive', answer.buffer);
    // A readable answer without a stream state is no error: it gives available false and active
    // null.
    return { available: active !== null, active };
  }
}

async function sendShortcut(
  connection: TricasterConnection,
  name: string,
  parameters: [string, string][],
): Promise<void> {
  // Pairs instead of an object, because the key name can occur twice. Preset Web with id 7 on
  // encoder 2 becomes name=toggle_streaming_preset&ID=7&name=Web&selected=true&encoder=2; an
  // object would keep only one of the names.
  const query = new URLSearchParams([['name', name], ...parameters]);
  const { ok, status } = await fetchTricaster(connection, `/v1/shortcut?${query}`, SHORTCUT);
  if (ok) return;
  throw streamingError(
    `TriCaster rejected ${name}.`,
    'TRICASTER_STREAM_COMMAND_REJECTED',
    status >= 400 ? status : 502,
  );
}

/** Tells what is wrong with a configuration, before anybody hears that none can be changed. */
export function validateConfiguration(body: unknown): void {
  const { name, protocol, serverUrl } = recordOf(body);
  if (!asText(name).trim()) throw streamingError('Stream name is required.', 'INVALID_STREAM_NAME');
  // A missing protocol counts as rtmp, and upper case is accepted.
  const scheme = (asText(protocol) || 'rtmp').toLowerCase();
  if (!['rtmp', 'rtmps'].includes(scheme)) {
    throw streamingError('Only RTMP or RTMPS is supported.', 'INVALID_STREAM_PROTOCOL');
  }
  // The protocol of a parsed URL is in lower case and ends with a colon. Text that can't be parsed
  // gives undefined here and is refused like a wrong scheme.
  if (URL.parse(asText(serverUrl).trim())?.protocol !== `${scheme}:`) {
    throw streamingError(`Enter a valid ${scheme.toUpperCase()} server URL.`, 'INVALID_RTMP_URL');
  }
}

/**
 * The default of 400 fits mistakes in the input; failures of the device pass their own status.
 */
export const streamingError = (message: string, code: string, statusCode = 400): ServiceError =>
  new ServiceError(message, { code, statusCode });
