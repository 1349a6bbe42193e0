/*
 * Carries messages between the desktop shell and a page in its browser as JSON text, with bytes
 * packed as Base64. The shell wraps its messages into script calls with deliver and reads the
 * page's with readPageMessage. bridgeScript builds the script that sets up the page's side: it
 * inserts the source text of openLink and of the bridge's members, and publishes the finished
 * bridge under its name. In the page, openLink matches answers to requests by id and hands events
 * to listeners by channel. Both sides must agree on the $bytes form and on the symbol that holds
 * the page's receiver.
 */
import type { BridgeLink } from '../../../shared/desktop.ts';
import type { PageBridge } from '../DesktopPlatform.ts';

/** Name of the browser's binding that carries a page's messages out. */
export const BINDING = 'desktopLink';

/**
 * Only a request has an id, because only a request waits for an answer.
 */
export type PageMessage =
  | { kind: 'request'; id: number; channel: string; values: unknown[] }
  | { kind: 'send'; channel: string; values: unknown[] };

export type ShellMessage =
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string; code?: string }
  | { kind: 'event'; channel: string; values: unknown[] };

/** Bytes travel in JSON texts as Base64. */
interface Packed {
  $bytes: string;
}

/**
 * An object with a text under $bytes counts as bytes, so that key is reserved. The ?. lets null
 * and undefined through as not packed.
 */
const isPacked = (value: unknown): value is Packed => typeof (value as Packed | null)?.$bytes === 'string';

export function pack(value: unknown): unknown {
  // This check comes first because a Buffer has toJSON and would otherwise leave as a list of
  // numbers.
  if (value instanceof Uint8Array) {
    // Offset and length matter: a small Buffer is often a window into a larger shared pool, which
    // would be sent whole.
    return { $bytes: Buffer.from(value.buffer, value.byteOffset, value.byteLength).toString('base64') };
  }
  if (Array.isArray(value)) return value.map(pack);
  // Values with toJSON, such as a Date, stay as they are for JSON.stringify to convert.
  if (typeof value !== 'object' || value === null || 'toJSON' in value) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, pack(member)]));
}

export function readPageMessage(text: string): PageMessage {
  // JSON.parse revives from the inside out, so each packed object arrives here with its text
  // complete and is replaced as a whole.
  return JSON.parse(text, (_key, value) => (isPacked(value) ? Buffer.from(value.$bytes, 'base64') : value));
}

/** The call that hands a message to the page. */
export function deliver(message: ShellMessage): string {
  // The inner stringify makes the message's text, the outer one turns that into a quoted script
  // literal, so quotes and line breaks in values cannot end it. In a page without a receiver, ?.
  // makes the call do nothing.
  return `globalThis[Symbol.for('${BINDING}')]?.(${JSON.stringify(JSON.stringify(pack(message)))})`;
}

/** Runs before the page's own scripts, in its outermost frame only; frames inside find nothing. */
export function bridgeScript({ name, members }: PageBridge): string {
  // Functions are inserted as text, so they can use only what this script or the page defines, not
  // this module's scope. The binding is deleted before the frame check, so that inner frames lose
  // it too.
  return `(() => {
    const __name = (value) => value; // compilers mark functions with it
    const post = globalThis.${BINDING};
    delete globalThis.${BINDING};
    if (window !== top) return;
    const link = (${openLink})(post, (receive) => {
      Object.defineProperty(globalThis, Symbol.for('${BINDING}'), { value: receive });
    });
    const parts = [${members.map(String).join(',\n')}];
    const bridge = Object.freeze(Object.assign({}, ...parts.map((part) => part(link))));
    Object.defineProperty(globalThis, '${name}', { value: bridge, enumerable: true });
  })()`;
}

/** The page's side of the link. It runs inside the page and holds everything it uses. */
function openLink(post: (text: string) => void, expose: (receive: (text: string) => void) => void): BridgeLink {
  interface Bytes {
    toBase64(): string;
  }
  type Settle = { resolve(value: unknown): void; reject(error: Error): void };
  const waiting = new Map<number, Settle>();
  const listeners = new Map<string, Set<(...values: unknown[]) => void>>();
  let lastId = 0;

  const write = (message: object) =>
    post(
      JSON.stringify(message, (_key, value) => {
        // Without this, JSON.stringify would write an ArrayBuffer as an empty object.
        if (value instanceof ArrayBuffer) return { $bytes: (new Uint8Array(value) as unknown as Bytes).toBase64() };
        if (!ArrayBuffer.isView(value)) return value;
        const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
        return { $bytes: (bytes as unknown as Bytes).toBase64() };
      }),
    );
  const fromBase64 = (Uint8Array as unknown as { fromBase64(text: string): Uint8Array }).fromBase64;

  expose((text) => {
    const message = JSON.parse(text, (_key, value) =>
      typeof value?.$bytes === 'string' ? fromBase64.call(Uint8Array, value.$bytes) : value,
    );
    if (message.kind === 'event') {
      // The copy keeps the round as it began, even when a listener adds or removes others while it
      // runs.
      for (const take of [...(listeners.get(message.channel) ?? [])]) {
        try {
          take(...message.values);
        } catch (error) {
          // Thrown from a timer, the error does not keep the remaining listeners from getting the
          // event.
          setTimeout(() => {
            throw error; // the page's own failure, reported where the page looks for it
          });
        }
      }
      return;
    }
    // An id that nobody waits for is ignored; a known one is settled once and forgotten.
    const settle = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === 'answer') settle?.resolve(message.value);
    else settle?.reject(Object.assign(new Error(message.message), { code: message.code }));
  });

  const link: BridgeLink = {
    request(channel, ...values) {
      const id = ++lastId;
      return new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject });
        write({ kind: 'request', id, channel, values });
      });
    },
    send(channel, ...values) {
      write({ kind: 'send', channel, values });
    },
    on(channel, take) {
      const taking = listeners.get(channel) ?? new Set();
      listeners.set(channel, taking);
      const own = (...values: unknown[]) => take(...(values as Parameters<typeof take>)); // one callback may listen twice
      taking.add(own);
      return () => taking.delete(own);
    },
    // The channel is fixed first and the values come later: asking('a')(1, 2) is request('a', 1,
    // 2).
    asking:
      (channel) =>
      (...values) =>
        link.request(channel, ...values),
    // Anything but a function is not registered, yet the caller still gets something to call for
    // unsubscribing.
    hearing: (channel) => (listener) => (typeof listener === 'function' ? link.on(channel, listener) : () => {}),
  };
  return link;
}
