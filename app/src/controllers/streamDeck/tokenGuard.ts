import type { AuthMiddleware } from '../../middleware/AuthMiddleware.ts';
import type { UserRecord } from '../../repositories/UserRepository.ts';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { answering } from '../answers.ts';

declare global {
  namespace Express {
    interface Request {
      /** The account whose render token a key or an outside system sent. */
      streamDeckUser?: UserRecord;
    }
  }
}

/** Admits callers that have no session by an account's render token, in the query or the body. */
export const validateStreamDeckToken = (auth: AuthMiddleware) =>
  answering('error', (request, _response, next) => {
    const token = request.query.token || request.body?.token;
    if (!token) throw refusal('Token required', 401);
    const user = auth.holderOf(asText(token));
    if (!user) throw refusal('Invalid token', 401);
    request.streamDeckUser = user;
    next();
  });
