/*
 * Assembles the HTTP routes: an ordered list of registration functions runs against one server
 * context, followed by the error handler and the answer for unknown addresses. Express tries
 * handlers in the order of their registration, so a place in the list is part of the behaviour.
 * The hosted area, for example, rewrites /api/hosted/... to /api/... and passes the request on
 * when the container has no hosted requests, which works because the routes it then needs come
 * later. Likewise `strangersInLine` is mounted ahead of the template list and the OGraf routes,
 * and so runs before them.
 */
import { ErrorHandler } from '../middleware/ErrorHandler.ts';
import { strangersInLine } from '../middleware/strangersInLine.ts';
import { registerAccountRoutes } from './account.ts';
import { registerAdministration } from './administration.ts';
import { registerApiDocs } from './apiDocs.ts';
import { registerAssets } from './assets.ts';
import { register as registerAssistant } from './assistant.ts';
import { registerBuckets } from './buckets.ts';
import { registerChatRoutes } from './chat.ts';
import { registerContactForm } from './contactForm.ts';
import type { ServerContext } from './context.ts';
import { registerDataSourceRoutes } from './dataSources.ts';
import { registerExports } from './exports.ts';
import { registerState, registerVersion } from './fixedAnswers.ts';
import { registerFriendRoutes } from './friends.ts';
import { registerHostedService } from './hostedService.ts';
import { registerMailRoutes } from './mail.ts';
import { registerMediaServerRoutes } from './mediaServer.ts';
import { registerMusicNetwork } from './musicNetwork.ts';
import { registerNewsPaletteRoutes } from './newsPalette.ts';
import { registerOAuthRoutes } from './oauth.ts';
import { registerOgraf } from './ografRoutes.ts';
import { registerPageRoutes } from './operatorPages.ts';
import { registerClearAll, registerGraphicsUpdate, registerTeamRelay } from './relay.ts';
import { registerRundownRoutes } from './rundown.ts';
import { registerSavedRundownRoutes } from './savedRundowns.ts';
import { registerSchedulerRoutes } from './scheduler.ts';
import { registerLookSettings, registerNamedSettings } from './settings.ts';
import { registerShow } from './show.ts';
import { registerStaticRoots } from './staticRoots.ts';
import { refuseLateCommands, registerStreamDeckRoutes } from './streamDeck.ts';
import { registerTeamRoutes } from './teams.ts';
import { registerTemplatePackages } from './templatePackages.ts';
import { registerTemplateList } from './templates.ts';
import { registerTricasterRoutes } from './tricaster.ts';
import { registerWebsite } from './website.ts';

/** Every area in the order in which requests try them: what stands earlier hides what comes later. */
const AREAS: ((server: ServerContext) => void)[] = [
  registerMusicNetwork,
  registerHostedService,
  ({ app }) => registerApiDocs(app),
  registerAccountRoutes,
  ({ app }) => registerVersion(app),
  registerOAuthRoutes,
  registerTeamRelay,
  registerTeamRoutes,
  registerFriendRoutes,
  registerDataSourceRoutes,
  registerTricasterRoutes,
  registerMediaServerRoutes,
  registerSchedulerRoutes,
  refuseLateCommands,
  registerRundownRoutes,
  registerExports,
  ({ app }) => app.use(['/api/templates', '/api/ograf', '/api/v1/ograf', '/ograf/v1'], strangersInLine),
  registerTemplateList,
  registerBuckets,
  registerSavedRundownRoutes,
  registerNewsPaletteRoutes,
  registerLookSettings,
  registerNamedSettings,
  registerAssets,
  registerTemplatePackages,
  registerOgraf,
  ({ app, auth, container }) =>
    registerAssistant(app, auth, container.resolve('database').getDb(), () =>
      container.has('keyStore') ? container.resolve('keyStore') : null,
    ),
  ({ app }) => registerState(app),
  registerStreamDeckRoutes,
  registerMailRoutes,
  registerAdministration,
  registerContactForm,
  registerWebsite,
  registerPageRoutes,
  registerStaticRoots,
  registerChatRoutes,
  registerGraphicsUpdate,
  registerShow,
  registerClearAll,
];

/**
 * Services that areas resolve while registering, such as friendService, database and
 * ografCreateService, must be in the container before this call. A second call on the same app
 * would append the routes and middleware again.
 */
export function registerRoutes(server: ServerContext): void {
  // The calls are not awaited, so an area has to add its routes synchronously to keep its place in
  // the order. One that throws ends the loop, and the areas after it are not registered.
  for (const register of AREAS) register(server);
  // Express hands an error only to error handlers registered after the place where it arose, so
  // this has to follow the areas.
  server.app.use(ErrorHandler.handle());
  // Takes the requests that fell through every area; placed any earlier, it would come before the
  // routes behind it.
  server.app.use(ErrorHandler.notFound());
}
