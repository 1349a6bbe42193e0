import type { Request, RequestHandler, Response } from 'express';
import { escapeHtml } from '../../../shared/htmlText.ts';
import type { RemoteOrders } from '../../../shared/hubEvents.ts';
import { isDesktopRuntime } from '../../config/index.ts';
import { getLocalNetworkInfo, isLoopbackHost } from '../../desktop/localNetwork.ts';
import type { ProfileMode, StreamDeckService } from '../../services/streamDeck/StreamDeckService.ts';
import type { SocketHandler } from '../../socket/SocketHandler.ts';
import { messageOf } from '../../utils/errors.ts';
import { statusOf, type Told, telling, unforeseen } from '../answers.ts';

const CLOSING_PAGE = '<html><body><script>window.close();</script></body></html>';

/** Profiles for the operator's Stream Deck, and what its keys do. */
export class StreamDeckController {
  constructor(
    private readonly profiles: StreamDeckService,
    private readonly hub: SocketHandler,
    private readonly boundPort: () => number | undefined,
  ) {}

  /** Its keys open the address from which the profile was downloaded, or the one that other computers have for it. */
  readonly satelliteProfile = (request: Request, response: Response): Promise<void> => {
    const port = this.boundPort();
    const isOwnName = isDesktopRuntime() && port !== undefined && isLoopbackHost(request.hostname);
    const baseUrl = isOwnName ? getLocalNetworkInfo(port).origin : `${request.protocol}://${request.get('Host')}`;
    return this.sendProfile(request, response, 'satellite', baseUrl);
  };

  readonly localProfile = (request: Request, response: Response): Promise<void> => {
    const port = this.boundPort();
    if (port === undefined) throw new Error('Local Torva server is not listening on a TCP port');
    return this.sendProfile(request, response, 'local', `http://127.0.0.1:${port}`);
  };

  private async sendProfile(request: Request, response: Response, mode: ProfileMode, baseUrl: string): Promise<void> {
    const profile = await this.profiles.generateProfile(request.user!.id, baseUrl, { mode });
    const name = mode === 'local' ? 'Torva Local' : 'Torva Satellite Control';
    response.set('Content-Disposition', `attachment; filename="${name}.streamDeckProfile"`);
    response.type('application/zip').send(profile);
  }

  /** A controller acts on the event; the browser that a key opened closes itself, unless there is something to read. */
  control(event: keyof RemoteOrders | null): RequestHandler {
    return telling({ tell: asPage, log: unforeseen(`[StreamDeck] ${event} failed:`) }, async (request, response) => {
      if (event) await this.hub.command(event, {}, request.streamDeckUser!.id);
      response.type('html').send(CLOSING_PAGE);
    });
  }
}

/** Who pressed the key reads why nothing happened. */
function asPage(error: unknown): Told {
  const status = statusOf(error);
  const why = status ? messageOf(error) : 'Error';
  return { status: status ?? 500, body: `<html><body><h1>${escapeHtml(why)}</h1></body></html>` };
}
