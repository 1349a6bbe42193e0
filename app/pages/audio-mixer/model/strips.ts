import { OUTPUTS, type Output } from '../../../shared/air.ts';
import type { MicrophoneStatus, NdiStatus } from '../../../shared/outputs.ts';

/** A microphone on an output or, without one, the output's master. */
export interface Strip {
  outputId: string;
  inputId?: string;
}

export const keyOf = ({ outputId, inputId }: Strip): string => `${outputId} ${inputId ?? ''}`;

export const idOf = (output: Output): string => `render${output}`;

export const microphonesOn = (status: NdiStatus | null, output: Output): readonly MicrophoneStatus[] =>
  status?.outputs[idOf(output)]?.microphone.inputs ?? [];

export const microphonesIn = (status: NdiStatus | null): readonly MicrophoneStatus[] =>
  OUTPUTS.flatMap((output) => microphonesOn(status, output));

/** Everything that is heard on an output. The engine names closed microphones too, after all that plays. */
export function heardOn(status: NdiStatus | null, output: Output): string[] {
  const microphones = microphonesOn(status, output);
  const all = status?.outputs[idOf(output)]?.audioSource ?? '';
  const playing = all.slice(0, all.length - microphones.map(({ name }) => name).join(', ').length).replace(/, $/, '');
  return [playing, ...microphones.flatMap(({ name, muted }) => (muted ? [] : name))].filter(Boolean);
}
