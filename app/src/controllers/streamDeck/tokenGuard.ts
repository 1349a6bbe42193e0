import type { RequestHandler } from 'express';
import type { UserRecord, UserRepository } from '../../repositories/UserRepository.ts';
import { messageOf } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { answerError } from '../answers.ts';

declare global {
  namespace Express {
    interface Request {
      /** The account whose render token a key or an outside system sent. */
      streamDeckUser?: UserRecord;
    }
  }
}

/** Admits callers that have no session by an account's render token, in the query or the body. */
export function validateStreamDeckToken(users: UserRepository): RequestHandler {
  return (request, response, next) => {
    const token = request.query.token || request.body?.token;
    if (!token) {
      answerError(response, 401, 'Token required');
      return;
    }
    try {
      const user = users.findByRenderToken(asText(token));
      if (user) request.streamDeckUser = user;
    } catch (error) {
      answerError(response, 500, messageOf(error));
      return;
    }
    if (request.streamDeckUser) next();
    else answerError(response, 401, 'Invalid token');
  };
}
