import express, { type Request, type RequestHandler } from 'express';
import { messageOf, refusal } from '../utils/errors.ts';
import { parseForeignJson } from '../utils/looseValues.ts';
import { FairQueue } from '../utils/turns/FairQueue.ts';
import { inTurn } from '../utils/turns/inTurn.ts';
import { takeTurn } from '../utils/turns/takeTurn.ts';
import { callerInTurn, countedAs } from '../utils/web/countedAs.ts';
import { inOnePiece } from '../utils/web/inOnePiece.ts';
import { parseLongJson } from '../utils/web/parseLongJson.ts';
import { inOwnLine, inOwnLineUntilAnswered, takeWith, unlessSilent } from './ownLine.ts';
import { readInLine } from './strangersInLine.ts';

const MIB = 1024 * 1024;

// Reading a form takes the square of its fields.
const readForm = express.urlencoded({ extended: true, limit: '32kb', parameterLimit: 200 });

const JSON_TYPE = 'application/json';

function allowing(bytes: number, values: number) {
  const readJson = express.raw({ type: JSON_TYPE, limit: bytes });
  const read: RequestHandler = (request, response, next) =>
    readJson(request, response, (error) => (error ? next(error) : readForm(request, response, next)));
  return { read, bytes, values };
}
const FOR_STRANGERS = allowing(MIB, 20_000);
const FOR_ACCOUNTS = allowing(35 * MIB, 100_000);
/** Two thousand of them have many values. What else has so many only keeps everybody waiting. */
const FOR_ROWS = allowing(35 * MIB, 1_000_000);
/** They go on to every page, and back to the sender. */
const FOR_GRAPHICS = allowing(10 * MIB, 100_000);

function limitsOf({ isKnown, path }: Request) {
  if (!isKnown) return FOR_STRANGERS;
  if (/^\/api\/(hosted\/)?playlist/i.test(path)) return FOR_ROWS;
  return /^\/api\/(hosted\/)?(update|show|record)\b/i.test(path) ? FOR_GRAPHICS : FOR_ACCOUNTS;
}

/** Every sign-in is smaller. */
const SMALL = 16 * 1024;
const isSmall = ({ headers }: Request) =>
  !headers['transfer-encoding'] && Number(headers['content-length'] ?? 0) < SMALL;
const largeOnes = new FairQueue({ atOnce: 4, ofOne: 10, ofAll: 100 });

export const readBody: RequestHandler = (...passing) => {
  const [request, response, next] = passing;
  const { read, bytes } = limitsOf(request);
  if (isSmall(request)) read(...passing);
  else if (request.isKnown) {
    const take = async () => {
      if (comesAsAnnounced(request, bytes)) {
        request.body = await unlessSilent(request, inOnePiece(request, Number(request.headers['content-length'])));
      } else await takeWith(read, passing);
      await parseBodyOf(request);
    };
    inOwnLine(request, take).then(() => next(), next);
  } else {
    readInLine(largeOnes, passing, (done) =>
      read(request, response, (error) => {
        done();
        next(error);
      }),
    );
  }
};

/** A JSON body that a thread will read stays in the pieces it came in: to join megabytes takes the loop from the outputs. */
export const keepPieces: RequestHandler = (...passing) => {
  const [request, response, next] = passing;
  const asOnePiece = (error?: unknown) => {
    if (Buffer.isBuffer(request.body)) request.body = [request.body];
    next(error);
  };
  if (!request.isKnown) readBody(request, response, asOnePiece);
  else if (comesAsAnnounced(request, FOR_ACCOUNTS.bytes)) {
    inOwnLineUntilAnswered(passing, async () => {
      request.body = await unlessSilent(request, request.toArray());
    });
  } else inOwnLine(request, () => takeWith(FOR_ACCOUNTS.read, passing)).then(() => asOnePiece(), asOnePiece);
};

/** Packed ones, and those of unknown length, need somebody who watches how large they get. */
function comesAsAnnounced(request: Request, most: number): boolean {
  const { 'content-length': length, 'content-encoding': packing } = request.headers;
  return Boolean(request.is(JSON_TYPE)) && !packing && Number(length) <= most;
}

/** Everything that a stranger's request costs comes after this, in small portions. */
export const letStrangersWait: RequestHandler = (request, _response, next) => {
  if (request.isKnown) next();
  else inTurn(countedAs(request), next);
};

/** Stands before everything that an account's request costs. */
export const letAccountsTakeTurns: RequestHandler = (request, _response, next) => {
  if (request.isKnown) takeTurn(callerInTurn(request), next);
  else next();
};

/** Several long bodies at once would still hold up everything else. Who brings many waits for his own. */
const longOnes = new FairQueue({ atOnce: 1, ofOne: Infinity, ofAll: Infinity });

export const parseJsonBody: RequestHandler = async (request, _response, next) => {
  await parseBodyOf(request);
  next();
};

async function parseBodyOf(request: Request): Promise<void> {
  const { body } = request;
  if (!Buffer.isBuffer(body)) return;
  request.body = await bodyFrom(body, limitsOf(request).values, callerInTurn(request));
}

async function bodyFrom(json: Buffer, values: number, caller: string): Promise<object> {
  if (json.length === 0) return {};
  try {
    const body =
      json.length <= MIB
        ? parseForeignJson(json.toString(), values)
        : await longOnes.run(caller, () => parseLongJson(json, values));
    if (typeof body === 'object' && body !== null) return body;
  } catch (error) {
    throw refusal(messageOf(error));
  }
  throw refusal('The body must be a JSON object or list');
}
