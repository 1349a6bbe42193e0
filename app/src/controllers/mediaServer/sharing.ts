import type { Request, RequestHandler } from 'express';
import type { MediaServerAnswer, MediaServerStatus } from '../../../shared/mediaServer.ts';
import { callerOf, isLocalOperator } from '../../middleware/localOperator.ts';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { bodyOf } from '../answers.ts';
import { answeringFor } from './failures.ts';
import type { MediaServerController } from './MediaServerController.ts';

/** The pool as its operator sets it up. */
export function sharingRoutes({ mediaServerHostService: host }: MediaServerController) {
  return {
    status: sharing('Status', 'read media server status', (request) => host.getStatus(request.user!.id)),
    start: sharing('Start', 'start media server', (request) => host.start(request.user!.id)),
    stop: sharing('Stop', 'stop media server', () => host.stop()),
    setPoolPath: sharing('Set pool path', 'set media pool path', (request) => {
      const poolPath = asText(bodyOf(request).poolPath).trim();
      if (!poolPath) throw refusal('poolPath is required');
      return host.setPoolPath(poolPath, request.user!.id);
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
