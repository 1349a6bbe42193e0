import type { FormEvent } from 'react';

/** What the page says of a change. */
export interface Message {
  type: 'success' | 'error';
  text: string;
}

export const right = (text: string): Message => ({ type: 'success', text });
export const wrong = (text: string): Message => ({ type: 'error', text });

/** What a form of the account gets: it makes its change by `submit`. */
export interface FormOptions {
  /** A change is under way, in whichever form. */
  isBusy: boolean;
  submit(change: () => Promise<Message>): (event: FormEvent) => Promise<void>;
}
