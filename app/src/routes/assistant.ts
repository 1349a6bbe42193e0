/*
 * Lets the designer set up an AI provider and have it generate, through five routes under one
 * prefix. Each request passes the check for this computer, then the sign-in, then answered, which
 * runs a method of the service and sends its result as JSON. The service is returned so that the
 * caller can use it too.
 */
import type { Express, RequestHandler } from 'express';
import { type Told, telling } from '../controllers/answers.ts';
import type { Connection } from '../database/connection.ts';
import type { AuthMiddleware } from '../middleware/AuthMiddleware.ts';
import { isFromThisComputer } from '../middleware/localOperator.ts';
import type { KeyStore } from '../platform/DesktopPlatform.ts';
import { OgrafAiService } from '../services/assistant/OgrafAiService.ts';
import { AiProblem } from '../services/assistant/problems.ts';
import { toldOf } from '../utils/errors.ts';

type Run = (userId: number, body: unknown, signal: AbortSignal) => unknown;

/** The designer's assistant, for whoever sits at this computer: it works with a key that is his. */
export function register(
  app: Express,
  auth: AuthMiddleware,
  db: Connection,
  keyStore?: () => KeyStore | null,
): OgrafAiService {
  // Without a keyStore the option is left out altogether, instead of being passed as undefined.
  const service = new OgrafAiService(db, { ...(keyStore && { keyStore }) });
  // The order counts: answered reads request.user, which the sign-in has to set first.
  const guarded = (run: Run) => [localOnly, auth.requireAuth(), answered(run)];
  app.get(
    '/api/ograf-ai/provider',
    guarded((userId) => service.config(userId)),
  );
  app.post(
    '/api/ograf-ai/provider',
    guarded((userId, body) => service.configure(userId, body)),
  );
  app.post(
    '/api/ograf-ai/models',
    guarded((userId, body) => service.models(userId, body)),
  );
  app.post(
    '/api/ograf-ai/connect',
    guarded((userId, body, signal) => service.connect(userId, body, signal)),
  );
  app.post(
    '/api/ograf-ai/generate',
    guarded((userId, body, signal) => service.generate(userId, body, signal)),
  );
  return service;
}

const localOnly: RequestHandler = (request, response, next) => {
  const origin = request.get('Origin');
  if (!isFromThisComputer(request)) {
    response.status(403).json({ error: 'AI designer is only available on this computer.' });
  } else if (origin !== undefined && origin !== `${request.protocol}://${request.host}`) {
    response.status(403).json({ error: 'Invalid request origin.' });
  } else next();
};

/** Whoever goes away ends what was done for him. Nothing is logged: a provider's words may repeat a key. */
function answered(run: Run): RequestHandler {
  return telling({ tell: failureOf }, async (request, response) => {
    const caller = new AbortController();
    const leave = () => caller.abort();
    // The event also comes after a complete answer, so the finally block takes the listener away
    // again.
    response.once('close', leave);
    response.set('Cache-Control', 'no-store');
    try {
      const answer = await run(request.user!.id, request.body, caller.signal);
      // After an abort nobody is left to read the answer.
      if (!caller.signal.aborted) response.json(answer);
    } finally {
      response.off('close', leave);
    }
  });
}

function failureOf(error: unknown): Told {
  if (!(error instanceof AiProblem)) return { status: 400, body: { error: wordsFor(error) } };
  const { message, code, action, retryAfter, statusCode } = error;
  // JSON leaves out members that are undefined, so retryAfter appears only when the problem has
  // one.
  return { status: statusCode!, body: { error: message, code, action, retryAfter } };
}

function wordsFor(error: unknown): string {
  if (error instanceof Error && error.name === 'TimeoutError') return 'AI provider timed out. Try again.';
  // A failed connection makes fetch throw a TypeError, and unreadable JSON gives a SyntaxError.
  // Their messages may quote what the provider sent, so general words replace them.
  const isForeign = error instanceof TypeError || error instanceof SyntaxError;
  return isForeign ? 'Invalid AI response or provider connection failed.' : toldOf(error);
}
