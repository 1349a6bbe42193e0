/*
 * Tells the container how to build the application's database, repositories, services and
 * middleware. An entry pairs a name with a factory, which fetches what it needs from the container
 * by name, so the names here must match those used in resolve. Factories may refer to entries
 * registered further down, as teamService does with accountFolders, so registration has to be
 * complete before such an entry is resolved. Repositories receive the database service, while many
 * services receive the connection from its getDb.
 */
import { dirname, join } from 'node:path';
import type { AppContainer } from './appContainer.ts';
import { config, isDesktopRuntime } from './config/index.ts';
import { PassportConfig } from './config/PassportConfig.ts';
import { openDatabase } from './database/openDatabase.ts';
import { portOf } from './listening.ts';
import { AuthMiddleware } from './middleware/AuthMiddleware.ts';
import { DomainMiddleware } from './middleware/DomainMiddleware.ts';
import { TeamMiddleware } from './middleware/TeamMiddleware.ts';
import { ContactRepository } from './repositories/ContactRepository.ts';
import { FriendRepository } from './repositories/FriendRepository.ts';
import { OAuthRepository } from './repositories/OAuthRepository.ts';
import { TeamRepository } from './repositories/TeamRepository.ts';
import { UserRepository } from './repositories/UserRepository.ts';
import { AuthService } from './services/AuthService.ts';
import { OgrafCreateService } from './services/authoring/OgrafCreateService.ts';
import { ConfigService } from './services/ConfigService.ts';
import { ContactService } from './services/ContactService.ts';
import { MediaCatalogService } from './services/catalog/MediaCatalogService.ts';
import { ApiSourceService } from './services/dataSources/ApiSourceService.ts';
import { FriendService } from './services/FriendService.ts';
import { MessageService } from './services/MessageService.ts';
import { MailService } from './services/mail/MailService.ts';
import { PassportAuthService } from './services/PassportAuthService.ts';
import { MediaServerHostService } from './services/pool/MediaServerHostService.ts';
import { OpenRundownService } from './services/rundown/OpenRundownService.ts';
import { PlaylistService } from './services/rundown/PlaylistService.ts';
import { ProjectService } from './services/rundown/ProjectService.ts';
import { RundownReader } from './services/rundown/RundownReader.ts';
import { LookSettings } from './services/settings/LookSettings.ts';
import { SwitcherControlService } from './services/switchers/SwitcherControlService.ts';
import { TricasterConnectionService } from './services/switchers/TricasterConnectionService.ts';
import { TeamService } from './services/TeamService.ts';
import { AccountFolders } from './services/templates/AccountFolders.ts';
import { BucketService } from './services/templates/BucketService.ts';
import { FileUploadService } from './services/templates/FileUploadService.ts';
import { OgrafCatalogService } from './services/templates/OgrafCatalogService.ts';
import { OgrafPackageService } from './services/templates/OgrafPackageService.ts';
import { OgrafValidationService } from './services/templates/OgrafValidationService.ts';
import { TemplateScopes } from './services/templates/TemplateScopes.ts';
import { TemplateService } from './services/templates/TemplateService.ts';
import { UserService } from './services/UserService.ts';
import { CredentialVault } from './utils/secrets/credentialVault.ts';

/**
 * Call this before resolving any of these names. The order of the lines is free as long as no
 * factory runs in between, but the dependencies themselves must not form a circle.
 */
export function registerServices(container: AppContainer): void {
  // The function is handed over, not called, so this line opens no database.
  container.register('database', openDatabase);
  container.register('userRepository', (c) => new UserRepository(c.resolve('database')));
  container.register('oauthRepository', (c) => new OAuthRepository(c.resolve('database')));
  container.register('teamRepository', (c) => new TeamRepository(c.resolve('database')));
  container.register('friendRepository', (c) => new FriendRepository(c.resolve('database')));
  container.register('contactRepository', (c) => new ContactRepository(c.resolve('database')));
  container.register('configService', () => new ConfigService());
  container.register('authService', (c) => new AuthService(c.resolve('userRepository')));
  container.register('userService', (c) => new UserService(c.resolve('userRepository')));
  // Signing in through other providers needs both the users and their OAuth records, so two
  // repositories go in.
  container.register(
    'passportAuthService',
    (c) => new PassportAuthService(c.resolve('userRepository'), c.resolve('oauthRepository')),
  );
  container.register('messageService', (c) => new MessageService(c.resolve('userRepository')));
  container.register('playlistService', (c) => new PlaylistService(c.resolve('database').getDb()));
  // On the desktop the name is registered but stands for undefined, so whoever resolves it must
  // cope with having no reader. The runtime is asked when the factory runs, not at registration.
  container.register('rundownReader', (c) =>
    isDesktopRuntime() ? undefined : new RundownReader(c.resolve('database').getDb()),
  );
  // Projects need a folder besides the database: the path comes from the configuration, the
  // connection from the container.
  container.register('projectService', (c) => new ProjectService(c.resolve('database').getDb(), config.paths.projects));
  // This one works on top of the playlist and project services, so resolving it resolves those two
  // as well.
  container.register(
    'openRundownService',
    (c) =>
      new OpenRundownService(c.resolve('database').getDb(), c.resolve('playlistService'), c.resolve('projectService')),
  );
  // accountFolders comes from registerTemplateServices, where templateScopes in turn needs
  // teamService. That is no circle, because accountFolders itself needs only the connection.
  container.register(
    'teamService',
    (c) => new TeamService(c.resolve('teamRepository'), c.resolve('userRepository'), c.resolve('accountFolders')),
  );
  container.register(
    'friendService',
    (c) => new FriendService(c.resolve('friendRepository'), c.resolve('userRepository')),
  );
  container.register('contactService', (c) => new ContactService(c.resolve('contactRepository')));
  // This service and the TriCaster connections ask for the same credentialVault entry, which names
  // one key file for both.
  container.register(
    'apiSourceService',
    (c) => new ApiSourceService(c.resolve('database').getDb(), c.resolve('credentialVault')),
  );
  container.register(
    'tricasterConnectionService',
    (c) => new TricasterConnectionService(c.resolve('database').getDb(), c.resolve('credentialVault')),
  );
  container.register('switcherControlService', () => new SwitcherControlService());
  // The port is passed as a function, so httpServer is resolved when the port is asked for, not
  // when this service is built. httpServer is not among the entries registered here and has to be
  // in the container by then.
  container.register(
    'mediaServerHostService',
    (c) =>
      new MediaServerHostService(config, c.resolve('tricasterConnectionService'), () =>
        portOf(c.resolve('httpServer')),
      ),
  );
  // Resolving the catalogue pulls in a whole chain: mediaServerHostService, then
  // tricasterConnectionService, then credentialVault and the database.
  container.register(
    'mediaCatalogService',
    (c) =>
      new MediaCatalogService(c.resolve('database').getDb(), c.resolve('mediaServerHostService'), config.paths.data),
  );
  // Unlike most services around it, this one takes the database service itself, not the
  // connection.
  container.register('mailService', (c) => new MailService(c.resolve('database')));
  registerTemplateServices(container);
  // Middleware reaches the data through services: this one goes by authService and userRepository
  // to the database.
  container.register('authMiddleware', (c) => new AuthMiddleware(c.resolve('authService')));
  container.register('domainMiddleware', () => new DomainMiddleware(config));
  container.register('teamMiddleware', (c) => new TeamMiddleware(c.resolve('teamService')));
  // Only the oauth part of the configuration is handed over, whereas DomainMiddleware gets all of
  // it.
  container.register('passportConfig', () => new PassportConfig(config.oauth));
  // The key file lies beside the database file: with the database at /data/app.db it is
  // /data/credentials.key. Changing the database path therefore also changes where the key is
  // looked for.
  container.register(
    'credentialVault',
    () => new CredentialVault(join(dirname(config.database.path), 'credentials.key')),
  );
}

/**
 * Registers what deals with templates, their folders and uploads. These entries and those of
 * registerServices use each other by name, so neither group is enough alone.
 */
function registerTemplateServices(container: AppContainer): void {
  // A function instead of a value: the database is resolved when a factory calls it, so
  // registering these entries does not open it.
  const connection = () => container.resolve('database').getDb();
  container.register('bucketService', () => new BucketService(connection()));
  container.register('ografValidationService', () => new OgrafValidationService());
  // The catalogue and the package service below both check through ografValidationService, so a
  // change of its rules reaches both.
  container.register('ografCatalogService', (c) => new OgrafCatalogService(c.resolve('ografValidationService')));
  container.register('accountFolders', () => new AccountFolders(connection()));
  container.register(
    'ografCreateService',
    (c) => new OgrafCreateService(c.resolve('ografCatalogService'), c.resolve('accountFolders')),
  );
  container.register('ografPackageService', (c) => new OgrafPackageService(c.resolve('ografValidationService')));
  // Combines the team service with the configured folder for users' templates and the account
  // folders.
  container.register(
    'templateScopes',
    (c) => new TemplateScopes(c.resolve('teamService'), config.paths.userTemplates, c.resolve('accountFolders')),
  );
  // Settings of the look draw on two sources, the configuration service and the database.
  container.register('lookSettings', (c) => new LookSettings(c.resolve('configService'), connection()));
  container.register(
    'templateService',
    (c) =>
      new TemplateService(
        c.resolve('configService'),
        connection(),
        c.resolve('bucketService'),
        c.resolve('ografCatalogService'),
      ),
  );
  // Uploads need the package service as well as the catalogue; both lead to the same validation
  // entry.
  container.register(
    'fileUploadService',
    (c) =>
      new FileUploadService(
        connection(),
        c.resolve('ografPackageService'),
        c.resolve('ografCatalogService'),
        c.resolve('accountFolders'),
      ),
  );
}
