import type { EventEmitter } from 'node:events';
import type { OnAir } from '../../shared/air.ts';
import type { OutputStates, Trouble } from '../../shared/show.ts';
import type { NdiVideoCommandEvent } from '../ndi/playback/commands.ts';
import type { KeyStore } from '../platform/DesktopPlatform.ts';
import type { DesktopWork } from '../socket/shows/DesktopWork.ts';
import { codeOf, messageOf, ServiceError } from '../utils/errors.ts';
import { hostedRequests } from './hosted/hostedRequests.ts';
import type { HostedService } from './hosted/hostedService.ts';

type ServerModule = typeof import('../../server.ts');

const PORTS_TRIED = 5;
const FIRST_PORT = 9156;

const isPortInUseError = (error: unknown) =>
  codeOf(error) === 'EADDRINUSE' || /EADDRINUSE|address already in use/i.test(messageOf(error));

/** The server inside this process. It is loaded when it is first needed, and started once. */
export class LocalServer {
  /** Where the shell's pages find it: the port asked for, and the one it got as soon as it listens. */
  port = Number.parseInt(process.env.PORT ?? '', 10) || FIRST_PORT;
  private starting: Promise<void> | null = null;
  private module: ServerModule | null = null;
  /** What was said of the last failure: some try until it works. */
  private failure = '';

  /**
   * `playMedia` is given what the operator's updates say about clips: the outputs' sound doesn't come from pages.
   * `hosted` is the service whose accounts sign in here, and that has their teams. This server shows the same pages,
   * with accounts that the sign-in doesn't know.
   */
  constructor(
    private readonly playMedia: (event: NdiVideoCommandEvent) => void = () => {},
    private readonly keyStore: KeyStore | null = null,
    private readonly hosted?: () => HostedService,
    /** Hears which web page the outputs are to show. */
    private readonly showWebPage: (page: OnAir | undefined, standing?: OnAir) => void = () => {},
  ) {}

  start(): Promise<void> {
    this.starting ??= this.load().catch((error) => {
      this.starting = null;
      if (messageOf(error) !== this.failure) console.error('[Desktop] The local server can’t start:', error);
      this.failure = messageOf(error);
      throw error;
    });
    return this.starting;
  }

  async close(): Promise<void> {
    const { module } = this;
    this.module = null; // what the outputs still tell is for nobody
    await module?.closeServer();
  }

  /** What knows the rows that the desktop carries out, once the server is there. */
  get work(): DesktopWork | undefined {
    return this.module?.container.resolve('socketHandler').desktopWork;
  }

  /** Whoever signs out leaves nothing on air, and finds nothing there when he comes back. */
  endShow(): void {
    this.module?.container.resolve('socketHandler').endOperatorsShow();
  }

  /** The outputs that send nothing, or no sound: every controller says so, also those in plain browsers. */
  noteOutputs(outputs: OutputStates): void {
    this.module?.container.resolve('socketHandler').noteOutputs(outputs);
  }

  private async load(): Promise<void> {
    console.log('[Desktop] Starting local backend server...');
    this.module ??= this.connected(await loadServer());
    await this.listen(this.module);
    console.log('[Desktop] Local server is ready.');
  }

  private connected(module: ServerModule): ServerModule {
    const { keyStore, hosted } = this;
    const events: EventEmitter = module.app;
    events.on('torva:ndi-video-command', this.playMedia);
    events.on('torva:web-page', this.showWebPage);
    if (keyStore) module.container.register('keyStore', () => keyStore);
    if (keyStore && hosted) module.container.register('hostedRequests', () => hostedRequests(hosted(), keyStore));
    this.nameAccountsSite(module).catch(() => {}); // the log says why there is none
    return module;
  }

  private async nameAccountsSite({ app }: ServerModule): Promise<void> {
    app.locals.accountsSite = (await this.hosted?.().address())?.website;
  }

  private async listen({ startServer, container }: ServerModule): Promise<void> {
    const first = this.port;
    for (let port = first; ; port++) {
      try {
        await startServer({ host: process.env.HOST, port });
        if (port !== first) {
          console.warn(`[Desktop] Port ${first} was busy. Switched local server to ${port}.`);
          container.resolve('socketHandler').trouble = elsewhere(first, port);
        }
        this.port = port;
        process.env.PORT = String(port);
        return;
      } catch (error) {
        if (!isPortInUseError(error)) throw error;
        if (port === first + PORTS_TRIED - 1) {
          const message = `Other programs have the ports ${first} to ${port}. End one of them.`;
          throw new ServiceError(message, { code: 'EADDRINUSE', cause: error });
        }
        console.warn(`[Desktop] Local port ${port} is busy, retrying on ${port + 1}...`);
      }
    }
  }
}

/** Pages keep what they remember under the port that they come from. */
const elsewhere = (usual: number, port: number): Trouble => ({
  title: `Another program has port ${usual}: Torva is at ${port} until its next start`,
  message:
    'Stream Decks don’t find it there, and the list of music and the mixer’s settings are missing. They are back once that program has ended and Torva starts again.',
});

/** A module that failed while it loaded fails for ever, so what can heal is tried before. */
async function loadServer(): Promise<ServerModule> {
  const { openDatabase } = await import('../database/openDatabase.ts');
  openDatabase();
  return import('../../server.ts');
}
