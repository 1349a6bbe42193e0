/*
 * Keeps the open microphones of one output in a map by input id, and passes configuration, control
 * changes and packets to the one that the id names. The ids in those calls go through the same
 * normalisation, so a microphone opened under a padded or overlong id is found again later. When
 * one is replaced or closed, its last samples go to the breakOff callback. The status folds the
 * inputs into one record.
 */
import type { Unread } from '../../../shared/looseValues.ts';
import type { MicrophoneConfig, MicrophoneControls, MicrophonePacket } from '../../../shared/outputs.ts';
import { asText } from '../../utils/looseValues.ts';
import { Microphone } from './Microphone.ts';

const MAX_INPUT_ID = 120;

export type NdiMicrophoneInputStatus = ReturnType<Microphone['status']>;

/**
 * Cuts the trimmed text to 120 characters. The second fallback catches text of blanks alone, which
 * is truthy until it is trimmed.
 */
const inputIdOf = (inputId: unknown): string =>
  (asText(inputId) || 'default').trim().slice(0, MAX_INPUT_ID) || 'default';

/** The open microphones of one output. */
export class Microphones {
  private readonly open = new Map<string, Microphone>();

  constructor(
    private readonly outputId: string,
    /** What was heard of one that is taken away. */
    private readonly breakOff: (lastSamples: number[]) => void,
  ) {}

  get all(): Microphone[] {
    return [...this.open.values()];
  }

  get areOpen(): boolean {
    return this.open.size > 0;
  }

  /** Opens one, or starts an open one afresh. */
  configure(config: Unread<MicrophoneConfig>): NdiMicrophoneInputStatus {
    const id = inputIdOf(config.inputId);
    const before = this.open.get(id);
    // Built before the map changes, so that a constructor that throws leaves the earlier
    // microphone open.
    const microphone = new Microphone(id, config, before);
    if (before) this.breakOff(before.lastSamples);
    this.open.set(id, microphone);
    return microphone.status(this.outputId);
  }

  control(controls: Unread<MicrophoneControls>): NdiMicrophoneInputStatus | null {
    const microphone = this.open.get(inputIdOf(controls.inputId));
    microphone?.control(controls);
    return microphone?.status(this.outputId) ?? null;
  }

  /** False when the packet fits no open microphone. */
  hear(packet: Unread<MicrophonePacket>, now?: number): boolean {
    return this.open.get(inputIdOf(packet.inputId))?.hear(packet, now) ?? false;
  }

  /** Closes one or, without an id, all of them. False when the named one isn't open. */
  stop(inputId?: unknown): boolean {
    // The keys are copied first, since the map shrinks below. An empty id counts as none and
    // closes all of them, not the one called "default".
    const ids = inputId ? [inputIdOf(inputId)] : [...this.open.keys()];
    for (const id of ids) this.breakOff(this.open.get(id)?.lastSamples ?? []);
    // The deletions run in map, because every would stop at the first false. With nothing open and
    // no id the answer is true.
    return ids.map((id) => this.open.delete(id)).every(Boolean);
  }

  /**
   * Takes the id as it is stored, without normalising it.
   */
  statusOf(inputId: string): NdiMicrophoneInputStatus | null {
    return this.open.get(inputId)?.status(this.outputId) ?? null;
  }

  /** All of them in one line. */
  status() {
    const { outputId } = this;
    const inputs = this.all.map((microphone) => microphone.status(outputId));
    // Set for exactly one input, whose name and gain are then shown. Several give a count as the
    // name and a gain of 1.
    const [only] = inputs.length === 1 ? inputs : [];
    const sum = (count: (input: NdiMicrophoneInputStatus) => number) =>
      inputs.reduce((total, input) => total + count(input), 0);
    const times = inputs.flatMap(({ lastPacketAt }) => lastPacketAt ?? []).sort();
    return {
      outputId,
      active: inputs.length > 0,
      name: only?.name ?? (inputs.length > 1 ? `${inputs.length} microphone inputs` : null),
      gain: only?.gain ?? 1,
      muted: inputs.length > 0 && inputs.every(({ muted }) => muted),
      bufferMs: Math.max(0, ...inputs.map(({ bufferMs }) => bufferMs)),
      receivedBlocks: sum(({ receivedBlocks }) => receivedBlocks),
      droppedBlocks: sum(({ droppedBlocks }) => droppedBlocks),
      underflows: sum(({ underflows }) => underflows),
      peak: Math.max(0, ...inputs.map(({ peak }) => peak)),
      lastPacketAt: times.at(-1) ?? null,
      inputs,
    };
  }
}
