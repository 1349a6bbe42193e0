import type { Request } from 'express';
import type {
  TricasterConnection,
  TricasterConnectionService,
} from '../../services/switchers/TricasterConnectionService.ts';
import { refusal } from '../../utils/errors.ts';
import { leadingInteger } from '../../utils/looseValues.ts';

/**
 * What everything under `/api/tricaster-connections` shares: it owns what lasts longer than a request (caches, queues,
 * links to devices). Each concern is a module beside it that brings its routes.
 */
export class TricasterConnectionController {
  constructor(readonly service: TricasterConnectionService) {}

  /** The caller's own source that the path names; its credentials are in it. */
  getOwnedConnection(request: Request): TricasterConnection {
    const connection = this.service.getConnection(leadingInteger(request.params.id));
    if (connection?.user_id !== request.user!.id) throw refusal('Media source not found', 404);
    return connection;
  }

  /** After a change nothing that was read through the old settings may be used any more. */
  async forgetConnection(_id: number): Promise<void> {}
}
