/*
 * Reads and saves what stands behind the graphics, for an account and for the team it is active
 * in. A signed-in page or the holder of a render token gets both settings at once and saves one of
 * them; a token in the address gets the one setting that its outputs wear. Saving normalizes the
 * value, stores it, tells the connected pages, and answers with what is read back from the store.
 * The team is looked up anew at each request.
 */
import type { RenderBackground } from '../../shared/hubEvents.ts';
import { answering } from '../controllers/answers.ts';
import { outputOwnerOf } from '../middleware/outputOwner.ts';
import type { LookSettings } from '../services/settings/LookSettings.ts';
import { normalizeRenderBackgroundSetting } from '../services/settings/renderBackground.ts';
import { teamRoom } from '../socket/rooms.ts';
import { messageOf, refusal } from '../utils/errors.ts';
import type { ServerContext } from './context.ts';

/** What stands behind the graphics: one setting for an account's own outputs, one for its team's. */
export function registerRenderBackground(server: ServerContext, look: LookSettings): void {
  const { app, auth, hub, io, container } = server;
  const getActiveRenderTeamForUser = (userId: number) => container.resolve('teamService').getActiveTeam(userId);

  // A desktop may have no session at the hosted service, but its operator's render token.
  app.get('/api/settings/render-background', auth.requireAuthOrRenderToken, (request, response) => {
    const userId = auth.getUserId(request);
    const individualMode = look.loadRenderBackgroundForUser(userId);
    // A team that can't be loaded must not cost the account its own setting: null leads to
    // `hasTeam: false` and the normalized default as `teamMode`.
    const team = reachableTeam(userId);
    response.json({
      status: 'ok',
      mode: individualMode,
      individualMode,
      teamMode: team ? look.loadRenderBackgroundForTeam(team.id) : normalizeRenderBackgroundSetting(null),
      hasTeam: team !== null,
      teamName: team?.name ?? null,
    });
  });

  // For reading only. `saveForTeam` asks the service directly, so that there an error fails the
  // save instead of looking like an account without a team.
  function reachableTeam(userId: number) {
    try {
      return getActiveRenderTeamForUser(userId);
    } catch (error) {
      console.warn(`[Settings] Could not load active team render_background: ${messageOf(error)}`);
      return null;
    }
  }

  const save = answering(
    'error',
    (request, response) => {
      const setting = normalizeRenderBackgroundSetting(request.body);
      const userId = auth.getUserId(request);
      // Any other scope, or none, means the account's own setting. Where this is true there surely
      // is a body, so `teamName` can be read from it without a check.
      const forTeam = request.body?.scope === 'team';
      const mode = forTeam ? saveForTeam(userId, setting, request.body.teamName) : saveForUser(userId, setting);
      response.json({ status: 'ok', mode, scope: forTeam ? 'team' : 'individual' });
    },
    {
      logged: '[Settings] Error saving render_background to DB:',
      otherwise: 'Failed to save render background setting',
    },
  );
  app.post('/api/settings/render-background', auth.requireAuthOrRenderToken, save);

  function saveForUser(userId: number, mode: RenderBackground): RenderBackground {
    look.saveRenderBackgroundForUser(userId, mode);
    // Follows the save, so a page that loads the setting on hearing this finds the new one.
    hub.emitToUser('render-background:change', { mode, scope: 'individual' }, userId);
    return look.loadRenderBackgroundForUser(userId);
  }

  /** `meant`: the team that a page has shown. Somebody may have switched to another one since, on his phone perhaps. */
  function saveForTeam(userId: number, mode: RenderBackground, meant?: string): RenderBackground {
    const team = getActiveRenderTeamForUser(userId);
    if (!team) throw refusal('No active team found');
    // If the page showed News and the account is now active in Sport, the answer is 409 with "You
    // work in Sport now", and neither team's setting changes. A page that names no team saves for
    // whichever is active.
    if (meant && meant !== team.name) throw refusal(`You work in ${team.name} now`, 409);
    look.saveRenderBackgroundForTeam(team.id, mode);
    // Without a broadcast token the team has no room to send to; its setting is saved all the
    // same.
    if (team.broadcast_token) {
      io.to(teamRoom(team.broadcast_token)).emit('render-background:change', { mode, scope: 'team' });
    }
    return look.loadRenderBackgroundForTeam(team.id);
  }

  const read = answering(
    'error',
    (request, response) => {
      // Null means that the token leads to neither a team nor an account, which is answered as
      // 404.
      const found = resolveRenderBackgroundFromToken(String(request.params.token));
      if (!found) throw refusal('Invalid token', 404);
      response.json({ status: 'ok', ...found });
    },
    { logged: '[Settings] Error loading render_background:', otherwise: 'Failed to load render background setting' },
  );
  app.get('/api/render-settings/render-background/:token', read);

  /** A team's outputs have the team's setting, never that of its owner. */
  function resolveRenderBackgroundFromToken(token: string) {
    // The team is looked at first: where an account is given as well, asking for that one first
    // would hand the outputs a personal setting.
    const { account, team } = outputOwnerOf(token, container);
    if (team) return { mode: look.loadRenderBackgroundForTeam(team.id), scope: 'team' };
    return account ? { mode: look.loadRenderBackgroundForUser(account.id), scope: 'individual' } : null;
  }
}
