import { dirname, join } from 'node:path';
import { config } from './config/index.ts';
import type { Container } from './container.ts';
import { DatabaseService } from './database/DatabaseService.ts';
import { AuthMiddleware } from './middleware/AuthMiddleware.ts';
import { DomainMiddleware } from './middleware/DomainMiddleware.ts';
import { TeamMiddleware } from './middleware/TeamMiddleware.ts';
import { TeamRepository } from './repositories/TeamRepository.ts';
import { UserRepository } from './repositories/UserRepository.ts';
import { AuthService } from './services/AuthService.ts';
import { ConfigService } from './services/ConfigService.ts';
import { ApiSourceService } from './services/dataSources/ApiSourceService.ts';
import { PlaylistService } from './services/rundown/PlaylistService.ts';
import { ProjectService } from './services/rundown/ProjectService.ts';
import { TeamService } from './services/TeamService.ts';
import { UserService } from './services/UserService.ts';
import type { SocketHandler } from './socket/SocketHandler.ts';
import { CredentialVault } from './utils/credentialVault.ts';

/** Every service of the server by its name. */
export interface Services {
  database: DatabaseService;
  userRepository: UserRepository;
  teamRepository: TeamRepository;
  configService: ConfigService;
  authService: AuthService;
  userService: UserService;
  playlistService: PlaylistService;
  projectService: ProjectService;
  teamService: TeamService;
  apiSourceService: ApiSourceService;
  authMiddleware: AuthMiddleware;
  domainMiddleware: DomainMiddleware;
  teamMiddleware: TeamMiddleware;
  /** Seals the credentials that are stored for later use. */
  credentialVault: CredentialVault;
  /** Joins last, when the server has built its hub. */
  socketHandler: SocketHandler;
}

export type AppContainer = Container<Services>;

export function registerServices(container: AppContainer): void {
  container.register('database', openDatabase);
  container.register('userRepository', (c) => new UserRepository(c.resolve('database')));
  container.register('teamRepository', (c) => new TeamRepository(c.resolve('database')));
  container.register('configService', () => new ConfigService());
  container.register('authService', (c) => new AuthService(c.resolve('userRepository')));
  container.register('userService', (c) => new UserService(c.resolve('userRepository')));
  container.register('playlistService', (c) => new PlaylistService(c.resolve('database').getDb()));
  container.register('projectService', (c) => new ProjectService(c.resolve('database').getDb(), config.paths.projects));
  container.register('teamService', (c) => new TeamService(c.resolve('teamRepository'), c.resolve('userRepository')));
  container.register(
    'apiSourceService',
    (c) => new ApiSourceService(c.resolve('database').getDb(), c.resolve('credentialVault')),
  );
  container.register('authMiddleware', (c) => new AuthMiddleware(c.resolve('authService')));
  container.register('domainMiddleware', () => new DomainMiddleware(config));
  container.register('teamMiddleware', (c) => new TeamMiddleware(c.resolve('teamService')));
  container.register(
    'credentialVault',
    () => new CredentialVault(join(dirname(config.database.path), 'credentials.key')),
  );
}

function openDatabase(): DatabaseService {
  const database = new DatabaseService();
  database.initialize();
  return database;
}
