import type { RenderBackground } from '../../shared/hubEvents.ts';
import { answerError } from '../controllers/answers.ts';
import { outputOwnerOf } from '../middleware/outputOwner.ts';
import type { LookSettings } from '../services/settings/LookSettings.ts';
import { normalizeRenderBackgroundSetting } from '../services/settings/renderBackground.ts';
import { teamRoom } from '../socket/rooms.ts';
import { messageOf } from '../utils/errors.ts';
import type { ServerContext } from './context.ts';

/** What stands behind the graphics: one setting for an account's own outputs, one for its team's. */
export function registerRenderBackground(server: ServerContext, look: LookSettings): void {
  const { app, auth, hub, io, container } = server;
  const getActiveRenderTeamForUser = (userId: number) => container.resolve('teamService').getActiveTeam(userId);

  app.get('/api/settings/render-background', auth.requireAuth(), (request, response) => {
    const userId = auth.getUserId(request);
    const individualMode = look.loadRenderBackgroundForUser(userId);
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

  function reachableTeam(userId: number) {
    try {
      return getActiveRenderTeamForUser(userId);
    } catch (error) {
      console.warn(`[Settings] Could not load active team render_background: ${messageOf(error)}`);
      return null;
    }
  }

  app.post('/api/settings/render-background', auth.requireAuth(), (request, response) => {
    const setting = normalizeRenderBackgroundSetting(request.body);
    const userId = auth.getUserId(request);
    try {
      const forTeam = request.body?.scope === 'team';
      const mode = forTeam ? saveForTeam(userId, setting) : saveForUser(userId, setting);
      if (mode) response.json({ status: 'ok', mode, scope: forTeam ? 'team' : 'individual' });
      else answerError(response, 400, 'No active team found');
    } catch (error) {
      console.error(`[Settings] Error saving render_background to DB: ${messageOf(error)}`);
      answerError(response, 500, 'Failed to save render background setting');
    }
  });

  function saveForUser(userId: number, mode: RenderBackground): RenderBackground {
    look.saveRenderBackgroundForUser(userId, mode);
    hub.emitToUser('render-background:change', { mode, scope: 'individual' }, userId);
    return look.loadRenderBackgroundForUser(userId);
  }

  function saveForTeam(userId: number, mode: RenderBackground): RenderBackground | null {
    const team = getActiveRenderTeamForUser(userId);
    if (!team) return null;
    look.saveRenderBackgroundForTeam(team.id, mode);
    if (team.broadcast_token) {
      io.to(teamRoom(team.broadcast_token)).emit('render-background:change', { mode, scope: 'team' });
    }
    return look.loadRenderBackgroundForTeam(team.id);
  }

  app.get('/api/render-settings/render-background/:token', (request, response) => {
    try {
      const found = resolveRenderBackgroundFromToken(request.params.token);
      if (found) response.json({ status: 'ok', ...found });
      else answerError(response, 404, 'Invalid token');
    } catch (error) {
      console.error(`[Settings] Error loading render_background: ${messageOf(error)}`);
      answerError(response, 500, 'Failed to load render background setting');
    }
  });

  /** A team's outputs have the team's setting, never that of its owner. */
  function resolveRenderBackgroundFromToken(token: string) {
    const { account, team } = outputOwnerOf(token, container);
    if (team) return { mode: look.loadRenderBackgroundForTeam(team.id), scope: 'team' };
    return account ? { mode: look.loadRenderBackgroundForUser(account.id), scope: 'individual' } : null;
  }
}
