import type { Request, RequestHandler } from 'express';
import type { MediaServerAnswer, MediaServerStatus } from '../../../shared/mediaServer.ts';
import { callerOf, isLocalOperator } from '../../middleware/localOperator.ts';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { bodyOf } from '../answers.ts';
import type { TricasterConnectionController } from '../tricaster/TricasterConnectionController.ts';
import { answeringFor } from './failures.ts';
import type { MediaServerController } from './MediaServerController.ts';

/** The pool as its operator sets it up. */
export function sharingRoutes(mediaServer: MediaServerController, sources: TricasterConnectionController) {
  const { mediaServerHostService: host } = mediaServer;

  const findPool = () => sources.service.getConnection(host.getPoolConnection()?.id ?? 0);

  /** Rows and open lists follow the pool to its folder. One that was a source before it was the pool stays a source. */
  async function followed(change: () => Promise<MediaServerStatus>): Promise<MediaServerStatus> {
    const former = findPool();
    const status = await change();
    const pool = findPool();
    if (former && former.id === pool?.id) await sources.followFolder(former, pool.url);
    const moved = new Set([former, pool].map((source) => source?.id));
    for (const connectionId of moved) {
      if (connectionId) mediaServer.emitLibraryChanged({ action: 'connection', connectionId });
    }
    return status;
  }

  return {
    status: sharing('Status', 'read media server status', (request) => host.getStatus(request.user!.id)),
    start: sharing('Start', 'start media server', (request) => followed(() => host.start(request.user!.id))),
    stop: sharing('Stop', 'stop media server', () => host.stop()),
    setPoolPath: sharing('Set pool path', 'set media pool path', (request) => {
      const poolPath = asText(bodyOf(request).poolPath).trim();
      if (!poolPath) throw refusal('poolPath is required');
      return followed(() => host.setPoolPath(poolPath, request.user!.id));
    }),
    rotateToken: sharing('Rotate token', 'rotate media server token', () => host.rotateToken()),
  };
}

/** Whoever has an account may use a desktop from elsewhere; its folders and keys are for those who sit at it. */
const sharing = (what: string, unable: string, act: (request: Request) => Promise<MediaServerStatus>): RequestHandler =>
  answeringFor(
    what,
    () => `Failed to ${unable}`,
    async (request, response) => {
      if (!isLocalOperator(callerOf(request))) {
        throw refusal('Only somebody at this computer can share one of its folders', 403);
      }
      const answer: MediaServerAnswer = { success: true, ...(await act(request)) };
      response.json(answer);
    },
  );
