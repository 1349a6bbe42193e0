import { type SerializedError, serializeError } from '../../utils/errors.ts';
import type { NdiKvm } from '../binding.ts';
import type { NdiKvmInput, NdiReceiverNotice } from './receiverMessages.ts';

interface Told {
  notice(notice: NdiReceiverNotice): void;
  failure(error: SerializedError): void;
}

/** Sends keyboard and mouse to the source's computer, and lets go whatever is held there before contact ends. */
export class KvmControl {
  kvmApiAvailable = false;
  kvmSupported = false;
  private readonly keys = new Set<number>();
  private readonly buttons = new Set<number>();
  private native?: NdiKvm;

  constructor(private readonly tell: Told) {}

  connect(native: NdiKvm | undefined): void {
    this.native = native;
    try {
      this.kvmApiAvailable = native?.isAvailable() === true;
      this.kvmSupported = this.kvmApiAvailable && native?.isSupported() === true;
    } catch (error) {
      this.becameUnavailable(error);
    }
  }

  /** Sources begin and cease to support it while they are connected. */
  refresh(): void {
    if (!this.native) return;
    try {
      const isSupported = this.native.isSupported() === true;
      if (isSupported === this.kvmSupported) return;
      this.kvmSupported = isSupported;
      if (!isSupported) this.release();
      const { kvmApiAvailable, kvmSupported } = this;
      this.tell.notice({ state: 'kvm-capability-changed', kvmApiAvailable, kvmSupported });
    } catch (error) {
      this.becameUnavailable(error);
    }
  }

  private becameUnavailable(error: unknown): void {
    this.kvmApiAvailable = false;
    this.kvmSupported = false;
    this.release();
    const { message } = serializeError(error, '');
    this.tell.notice({ state: 'kvm-unavailable', message, kvmApiAvailable: false, kvmSupported: false });
  }

  take(input: NdiKvmInput): void {
    try {
      if (!this.native || !this.kvmSupported) throw new Error('The active NDI source does not support KVM.');
      this.send(this.native, input);
    } catch (error) {
      this.letGo();
      this.tell.failure(serializeError(error, 'NDI_KVM_INPUT_FAILED'));
    }
  }

  private send(native: NdiKvm, input: NdiKvmInput): void {
    if (input?.type === 'pointer') accepted(native.pointer(input.x, input.y));
    else if (input?.type === 'wheel') accepted(native.wheel(input.axis, input.delta));
    else if (input?.type === 'button') {
      hold(this.buttons, input.button, input.pressed, () => native.button(input.button, input.pressed));
    } else if (input?.type === 'key') {
      hold(this.keys, input.keysym, input.pressed, () => native.key(input.keysym, input.pressed));
    } else throw new Error('Unsupported NDI KVM input type.');
  }

  /** Lets go of every key and button, and tells what could not be. */
  release(): void {
    const [failure] = this.letGo();
    if (failure) this.tell.failure(failure);
  }

  private letGo(): SerializedError[] {
    const { native, keys, buttons } = this;
    const held = [
      ...[...keys].map((key) => ({ what: `key ${key}`, release: () => native!.key(key, false) })),
      ...[...buttons].map((button) => ({
        what: `mouse button ${button}`,
        release: () => native!.button(button, false),
      })),
    ];
    keys.clear();
    buttons.clear();
    if (held.length > 0 && !this.kvmSupported) {
      const lost = new Error('NDI KVM support was lost before held inputs could be released.');
      return [serializeError(lost, 'NDI_RECEIVER_FAILED')];
    }
    return held.flatMap(({ what, release }) => {
      try {
        if (release()) return [];
        throw new Error(`Could not release NDI ${what}.`);
      } catch (error) {
        return [serializeError(error, 'NDI_KVM_RELEASE_FAILED')];
      }
    });
  }
}

function accepted(isAccepted: boolean): void {
  if (!isAccepted) throw new Error('The NDI runtime rejected a KVM input event.');
}

/** A key that is held already isn't pressed again, nor one released that nobody holds. */
function hold(held: Set<number>, which: number, pressed: boolean, send: () => boolean): void {
  if (held.has(which) === pressed) return;
  accepted(send());
  if (pressed) held.add(which);
  else held.delete(which);
}
