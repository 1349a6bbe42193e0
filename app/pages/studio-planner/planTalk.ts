import type { Plan } from './plan.ts';

/** What a planner and the form of its booking tell each other. They are pages apart, and each form has its own line. */
export type Said =
  /** A planner has opened. */
  | { say: 'ask' }
  /** The form's answer. */
  | { say: 'plan'; plan: unknown; booking: string }
  /** The booking is stored, and its forms have a name that lasts. */
  | { say: 'booked'; form: string }
  | { say: 'done'; plan: Plan }
  /** The form has this plan now, wherever it is from. */
  | { say: 'taken'; plan: unknown };

export interface PlanLine {
  tell(said: Said): void;
  close(): void;
}

export function openPlanLine(form: string, hear: (said: Said) => void): PlanLine {
  const channel = new BroadcastChannel(`torva-studio-plan ${form}`);
  channel.onmessage = ({ data }: MessageEvent<Said>) => hear(data);
  return { tell: (said) => channel.postMessage(said), close: () => channel.close() };
}

export const plannerAddress = (form: string) => `/studio-planner.html?form=${encodeURIComponent(form)}`;
