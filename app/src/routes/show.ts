import { CALL_HEADER } from '../../shared/show.ts';
import { bodyOf } from '../controllers/answers.ts';
import { userRoom } from '../socket/rooms.ts';
import { rememberedShow, timelineStep } from '../socket/shows/readings.ts';
import { asText } from '../utils/looseValues.ts';
import type { ServerContext } from './context.ts';

/** How the account's show stands, and its timelines: what controllers ask, also while their event channel is away. */
export function registerShow({ app, auth, hub: { shows, remote } }: ServerContext): void {
  const signedIn = auth.requireAuth();

  app.get('/api/show', signedIn, (request, response) => {
    response.json(shows.tellOf(userRoom(auth.getUserId(request))));
  });
  /** A controller that was there before this server tells what it remembers. */
  app.post('/api/show', signedIn, (request, response) => {
    const room = userRoom(auth.getUserId(request));
    const heard = rememberedShow(request.body);
    if (heard) shows.join(room, heard);
    response.json(shows.tellOf(room));
  });
  app.post('/api/show/start', signedIn, (request, response) => {
    const room = userRoom(auth.getUserId(request));
    shows.startTimeline(room, asText(bodyOf(request).group));
    remote.done(request.get(CALL_HEADER));
    response.json(shows.tellOf(room));
  });
  app.post('/api/show/stop', signedIn, (request, response) => {
    const room = userRoom(auth.getUserId(request));
    shows.stopTimeline(room, asText(bodyOf(request).group));
    response.json(shows.tellOf(room));
  });
  app.post('/api/show/step', signedIn, (request, response) => {
    const given = shows.stepTimeline(userRoom(auth.getUserId(request)), timelineStep(request.body));
    response.json({ given });
  });
}
