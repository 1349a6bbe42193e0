import { type ClientRequest, get as getHttp, type IncomingMessage } from 'node:http';
import { get as getHttps } from 'node:https';

/** Where the server gives a sound, and how much of it is wanted. */
export interface SoundSource {
  address: string;
  bytes: number;
}

export interface SoundEnding {
  /** All came that there was. */
  isWhole: boolean;
  /** The server couldn't even begin. */
  failure?: Error;
}

/** Decoded sound on its way from the server. */
export class SoundStream {
  private readonly request: ClientRequest;
  private answer: IncomingMessage | null = null;
  /** Nobody listens any more. */
  private isOver = false;

  private left: number;

  constructor(
    { address, bytes }: SoundSource,
    private readonly onSound: (bytes: Buffer) => void,
    private readonly onEnd: (ending: SoundEnding) => void,
  ) {
    this.left = bytes;
    const get = address.startsWith('https:') ? getHttps : getHttp;
    this.request = get(address, (answer) => this.read(answer));
    this.request.on('error', (failure) => this.end({ isWhole: false, failure }));
  }

  private read(answer: IncomingMessage): void {
    this.answer = answer;
    const { statusCode = 0 } = answer;
    if (statusCode !== 200) {
      const failure = new Error(`The server answered HTTP ${statusCode}`);
      this.end({ isWhole: false, ...(statusCode >= 500 && { failure }) });
      return;
    }
    answer.on('error', () => {}); // it closes, too
    answer.on('close', () => this.end({ isWhole: answer.complete }));
    answer.on('data', (bytes: Buffer) => {
      if (this.isOver) return;
      const wanted = bytes.subarray(0, this.left);
      this.left -= wanted.length;
      this.onSound(wanted);
      if (this.left === 0) this.end({ isWhole: true });
    });
  }

  rest(): void {
    this.answer?.pause();
  }

  goOn(): void {
    this.answer?.resume();
  }

  stop(): void {
    this.isOver = true;
    this.request.destroy();
  }

  private end(ending: SoundEnding): void {
    if (this.isOver) return;
    this.stop();
    this.onEnd(ending);
  }
}
