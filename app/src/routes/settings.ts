/*
 * Registers the routes by which an account reads and changes its look: colours, colour profiles,
 * brand colours, subtitle offset and font, plus one pair of routes for other settings by key. The
 * handlers take the account from the session and leave storage to the lookSettings service;
 * changed colours and fonts are then sent on through the hub. The render font route has no session
 * and finds its account by the token in the address. registerNamedSettings uses a repository of
 * its own and has to be called after registerLookSettings, since its :key would match those paths
 * too.
 */
import { answerError, answering } from '../controllers/answers.ts';
import { resolveFontUserIdFromToken } from '../middleware/outputOwner.ts';
import { SettingsRepository } from '../repositories/settings/SettingsRepository.ts';
import type { LookSettings } from '../services/settings/LookSettings.ts';
import { userRoom } from '../socket/rooms.ts';
import { messageOf, refusal } from '../utils/errors.ts';
import { parseJson } from '../utils/looseValues.ts';
import type { ServerContext } from './context.ts';
import { registerRenderBackground } from './renderBackground.ts';

/**
 * One to 64 letters, digits, underscores or hyphens, matched over the whole text: "lower_third-2"
 * passes, while an empty key, "a.b" or 65 characters do not.
 */
const KEY = /^[\w-]{1,64}$/;

/** How graphics look: what the controller edits, and what render pages read with their token. */
export function registerLookSettings(server: ServerContext): void {
  const look = server.container.resolve('lookSettings');
  registerColours(server, look);
  registerSubtitleOffset(server, look);
  registerFont(server, look);
  registerRenderBackground(server, look);
}

function registerColours({ app, auth, hub }: ServerContext, look: LookSettings): void {
  const signedIn = auth.requireAuth();

  app.get('/api/settings/colors', signedIn, (request, response) => {
    response.json({ status: 'ok', ...look.colours(auth.getUserId(request)) });
  });
  app.post('/api/settings/colors', signedIn, (request, response) => {
    // Destructuring undefined would throw, so an absent body is replaced with an empty object and
    // all three values become undefined.
    const { colors, profileName, enabled } = request.body ?? {};
    const userId = auth.getUserId(request);
    // Saving comes first: if it throws, neither the pages nor the running show hear of colours
    // that were not kept.
    look.saveColours(userId, { colors, profileName, enabled });
    hub.emitToUser('colors:change', { colors, enabled }, userId);
    // The show gets colours only while they are enabled; with enabled false, or no colours sent,
    // it gets null, whereas the event above carries both values as they came.
    hub.shows.dress(userRoom(userId), { colors: enabled && colors ? colors : null });
    response.json({ status: 'ok' });
  });

  app.get('/api/color-profiles', signedIn, (request, response) => {
    response.json({ status: 'ok', profiles: look.colourProfiles(auth.getUserId(request)) });
  });
  app.post('/api/color-profiles', signedIn, (request, response) => {
    const { name, colors } = request.body ?? {};
    if (!name) {
      answerError(response, 400, 'Name required');
      return;
    }
    look.saveColourProfile(auth.getUserId(request), { name, colors });
    response.json({ status: 'ok' });
  });
  app.delete('/api/color-profiles/:name', signedIn, (request, response) => {
    look.deleteColourProfile(auth.getUserId(request), String(request.params.name));
    response.json({ status: 'ok' });
  });

  app.get('/api/settings/brand-colours', signedIn, (request, response) => {
    response.json({ status: 'ok', colours: look.brandColours(auth.getUserId(request)) });
  });
  app.post('/api/settings/brand-colours', signedIn, (request, response) => {
    const { colours } = request.body ?? {};
    // An empty array passes and is saved; a missing field or a single text is answered with 400
    // and nothing is saved.
    if (!Array.isArray(colours)) {
      answerError(response, 400, 'Colours must be an array');
      return;
    }
    look.saveBrandColours(auth.getUserId(request), colours);
    response.json({ status: 'ok', colours });
  });
}

function registerSubtitleOffset({ app, auth }: ServerContext, look: LookSettings): void {
  app.get('/api/settings/subtitle-offset', auth.requireAuth(), (request, response) => {
    response.json({ status: 'ok', offset: look.subtitleOffset(auth.getUserId(request)) });
  });
  const save = answering(
    'error',
    (request, response) => {
      const { offset } = request.body ?? {};
      // Both ends belong to the range: 70 and 300 are saved, 69.5 and 301 refused. The text "100"
      // is refused as well, because nothing is converted.
      if (typeof offset !== 'number' || offset < 70 || offset > 300) {
        throw refusal('Offset must be a number between 70 and 300');
      }
      look.saveSubtitleOffset(auth.getUserId(request), offset);
      response.json({ status: 'ok', offset });
    },
    { otherwise: 'Failed to save subtitle offset' },
  );
  app.post('/api/settings/subtitle-offset', auth.requireAuth(), save);
}

function registerFont(server: ServerContext, look: LookSettings): void {
  const { app, auth, hub } = server;

  app.get('/api/settings/font', auth.requireAuth(), (request, response) => {
    response.json({ status: 'ok', font: look.loadGlobalFontForUser(auth.getUserId(request)) });
  });
  app.post('/api/settings/font', auth.requireAuth(), (request, response) => {
    const { font } = request.body ?? {};
    const userId = auth.getUserId(request);
    look.saveGlobalFont(userId, font);
    hub.emitToUser('font:change', font, userId);
    response.json({ status: 'ok' });
  });

  const read = answering(
    'error',
    (request, response) => {
      // The token takes the place of the session. The answer comes from the same
      // loadGlobalFontForUser as on the signed-in route, so a render page and the controller see
      // the same font.
      const userId = resolveFontUserIdFromToken(String(request.params.token), server.container);
      if (userId === null) throw refusal('Invalid token', 404);
      response.json({ status: 'ok', font: look.loadGlobalFontForUser(userId) });
    },
    { logged: '[Settings] Error loading render global_font:', otherwise: 'Failed to load font setting' },
  );
  app.get('/api/render-settings/font/:token', read);
}

/** Any other setting of an account by its name; stands after every route with a name of its own. */
export function registerNamedSettings({ app, auth, container }: ServerContext): void {
  const settings = new SettingsRepository(container.resolve('database').getDb());

  app.get('/api/settings/:key', auth.requireAuth(), (request, response) => {
    const key = String(request.params.key);
    // This name would pass KEY, so it needs a refusal of its own before the lookup.
    if (key === 'ograf_ai_key') {
      response.status(403).json({ error: 'AI credentials are private.' });
      return;
    }
    if (!KEY.test(key)) {
      answerError(response, 400, 'Invalid setting key');
      return;
    }
    try {
      const stored = settings.get('user', auth.getUserId(request), key);
      // Older values are plain text rather than JSON.
      response.json({ status: 'ok', value: parseJson(stored, stored) });
    } catch (error) {
      // A failed read does not become an error status: the page gets null, and the cause goes to
      // the log only.
      console.error(`[Settings] Error getting setting: ${messageOf(error)}`);
      response.json({ status: 'ok', value: null });
    }
  });

  const save = answering(
    'error',
    (request, response) => {
      const key = String(request.params.key);
      // Writing is refused for the provider as well as the key, whereas the GET route above holds
      // back the key alone.
      if (key === 'ograf_ai_provider' || key === 'ograf_ai_key') {
        response.status(403).json({ error: 'Use the local AI provider settings API.' });
        return;
      }
      if (!KEY.test(key)) throw refusal('Invalid setting key');
      // Without a body, or without a value in it, keep receives undefined; the optional access
      // prevents a throw at this point.
      settings.keep(auth.getUserId(request), key, request.body?.value);
      response.json({ status: 'ok' });
    },
    { logged: '[Settings] Error saving setting:', otherwise: 'Failed to save setting' },
  );
  app.post('/api/settings/:key', auth.requireAuth(), save);
}
