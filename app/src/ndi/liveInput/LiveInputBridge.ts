import type { NdiSource } from '../../../shared/outputs.ts';
import { coded } from '../../utils/errors.ts';
import { asText, isRecord } from '../../utils/looseValues.ts';
import { SerialQueue } from '../../utils/turns/SerialQueue.ts';
import type { NdiReceiverState } from '../EngineState.ts';
import type { NdiService } from '../NdiService.ts';
import type { NdiLiveInputFrame } from './receiverMessages.ts';

/** The receiver goes on by then, however busy the page is. */
const ACKNOWLEDGED_AFTER_MS = 150;
const LOOK_AGAIN_MS = 1500;

interface Road {
  service(): NdiService;
  ensureStarted(): Promise<unknown>;
  /** False when no controller is there. */
  send(frame: NdiLiveInputFrame): boolean;
}

/** What the controller page and the engine's live input have to do with each other. */
export class LiveInputBridge {
  private readonly operations = new SerialQueue<'receiver'>();
  private awaited: { sequence: number; timer: NodeJS.Timeout } | null = null;

  constructor(private readonly road: Road) {}

  async start(request: unknown): Promise<NdiReceiverState> {
    const wanted = sourceIn(request);
    return this.operations.run('receiver', async () => {
      await this.road.ensureStarted();
      const service = this.road.service();
      const source = await this.find(wanted);
      const own = Object.values(service.getStatus().outputs).map(({ sourceName }) => sourceName);
      if (own.includes(source.name)) {
        throw coded('A Torva NDI output cannot be selected as its own Live Input.', 'NDI_FEEDBACK_LOOP');
      }
      return service.startReceiver({
        source,
        colorFormat: 'rgba',
        bandwidth: 'lowest',
        allowVideoFields: false,
        maxFrameRate: 30,
        receiverName: 'Torva NDI Live Input',
        manualAcknowledge: true,
      });
    });
  }

  stop(): Promise<NdiReceiverState> {
    return this.operations.run('receiver', () => this.road.service().stopReceiver());
  }

  private async find({ name, urlAddress }: NdiSource): Promise<NdiSource> {
    const isWanted = (source: NdiSource) => source.name === name && (!urlAddress || source.urlAddress === urlAddress);
    const service = this.road.service();
    const found = service.listSources().find(isWanted) ?? (await service.refresh(LOOK_AGAIN_MS)).find(isWanted);
    if (found) return found;
    throw coded(`NDI source is no longer available: ${name}`, 'NDI_SOURCE_NOT_FOUND');
  }

  show(frame: NdiLiveInputFrame): void {
    const { sequence } = frame;
    if (!this.road.send(frame)) {
      this.road.service().ackReceiverFrame(sequence);
      return;
    }
    clearTimeout(this.awaited?.timer);
    this.awaited = { sequence, timer: setTimeout(() => this.acknowledged(sequence), ACKNOWLEDGED_AFTER_MS).unref() };
  }

  acknowledged(given: unknown): void {
    const sequence = Number(given);
    if (this.awaited?.sequence === sequence) this.forgetAwaited();
    this.road.service().ackReceiverFrame(sequence);
  }

  private forgetAwaited(): void {
    clearTimeout(this.awaited?.timer);
    this.awaited = null;
  }

  /** Resolves when whatever was asked for has been done. */
  async settled(): Promise<void> {
    this.forgetAwaited();
    await this.operations.run('receiver', () => {});
  }
}

function sourceIn(request: unknown): NdiSource {
  const { name, urlAddress } = isRecord(request) ? request : { name: request, urlAddress: '' };
  const source = { name: asText(name).trim(), urlAddress: asText(urlAddress).trim() };
  if (!source.name || source.name.length > 512) {
    throw coded('A valid discovered NDI source name is required.', 'NDI_INVALID_SOURCE');
  }
  if (source.urlAddress.length > 1024) throw coded('The NDI source address is invalid.', 'NDI_INVALID_SOURCE');
  return source;
}
