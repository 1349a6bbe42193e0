/*
 * Answers for the show of the signed-in account over HTTP: how it stands, starting, stopping and
 * stepping its timelines, and handing work to the desktop and back. The handlers turn the account
 * into its room, and the hub's shows and desktopWork are asked by that room. Starting and stopping
 * answer with tellOf, read after the change, so the caller sees its effect.
 */
import type { Request, Response } from 'express';
import { CALL_HEADER } from '../../shared/show.ts';
import { bodyOf } from '../controllers/answers.ts';
import { isFromThisComputer } from '../middleware/localOperator.ts';
import { userRoom } from '../socket/rooms.ts';
import { outcomeOf, rememberedShow, timelineStep } from '../socket/shows/readings.ts';
import { asText } from '../utils/looseValues.ts';
import type { ServerContext } from './context.ts';

/** How the account's show stands, and its timelines: what controllers ask, also while their event channel is away. */
export function registerShow({ app, auth, hub, container }: ServerContext): void {
  const rundowns = container.resolve('playlistService');
  const { shows, remote, desktopWork } = hub;
  const signedIn = auth.requireAuth();

  app.get('/api/show', signedIn, (request, response) => {
    response.json(shows.tellOf(userRoom(auth.getUserId(request))));
  });
  /** A controller that was there before this server tells what it remembers. */
  app.post('/api/show', signedIn, (request, response) => {
    const room = userRoom(auth.getUserId(request));
    const heard = rememberedShow(request.body);
    // A body that yields nothing usable joins nothing, yet the caller still gets the show as the
    // server knows it.
    if (heard) shows.join(room, heard);
    response.json(shows.tellOf(room));
  });
  app.post('/api/show/start', signedIn, (request, response) => {
    const room = userRoom(auth.getUserId(request));
    shows.startTimeline(room, asText(bodyOf(request).group));
    // Reports the call named in the header as done once the timeline has been started; if starting
    // throws, it is not reported.
    remote.done(request.get(CALL_HEADER));
    response.json(shows.tellOf(room));
  });
  app.post('/api/show/stop', signedIn, (request, response) => {
    const room = userRoom(auth.getUserId(request));
    shows.stopTimeline(room, asText(bodyOf(request).group));
    response.json(shows.tellOf(room));
  });
  app.post('/api/show/step', signedIn, (request, response) => {
    const room = userRoom(auth.getUserId(request));
    const step = timelineStep(request.body);
    desktopWork.leaveOut(room, step);
    const given = shows.stepTimeline(room, step);
    response.json({ given });
  });

  /** The controller in the desktop's own window does what rows ask of the desktop. */
  const desktopTells = (path: string, take: (account: number, body: Record<string, unknown>) => object) =>
    app.post(`/api/show/desktop/${path}`, signedIn, (request: Request, response: Response) => {
      const account = auth.getUserId(request);
      // Both must hold: the request comes from this computer, and its account has the operator's
      // room. Another account signed in on the same machine gets 403.
      const isOperator = isFromThisComputer(request) && userRoom(account) === hub.operatorRoom();
      if (isOperator) response.json(take(account, bodyOf(request)));
      else response.status(403).json({ error: 'Only the desktop does this' });
    });
  desktopTells('mode', (account, { isLive, isNew }) => {
    // Only a real true counts; a missing field or the text "true" is taken as false.
    desktopWork.begin(userRoom(account), isLive === true, isNew === true);
    return shows.tellOf(userRoom(account));
  });
  desktopTells('take', (account, { row }) => {
    const room = userRoom(account);
    const isGiven = desktopWork.take(room, asText(row));
    // Read after take, and false where the room has no desktop state. The row itself is looked up
    // only if it was given; otherwise the answer carries null.
    const { isLive = false } = shows.of(room).desktop ?? {};
    return { isGiven, isLive, row: isGiven ? rundowns.getItemById(account, row) : null };
  });
  desktopTells('outcome', (account, { row, ...told }) => {
    desktopWork.tell(userRoom(account), asText(row), outcomeOf(told));
    return {};
  });
}
