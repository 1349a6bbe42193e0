import { config } from './config/index.ts';
import { PassportConfig } from './config/PassportConfig.ts';
import type { Container } from './container.ts';
import { DatabaseService } from './database/DatabaseService.ts';
import { AuthMiddleware } from './middleware/AuthMiddleware.ts';
import { DomainMiddleware } from './middleware/DomainMiddleware.ts';
import { FriendRepository } from './repositories/FriendRepository.ts';
import { OAuthRepository } from './repositories/OAuthRepository.ts';
import { TeamRepository } from './repositories/TeamRepository.ts';
import { UserRepository } from './repositories/UserRepository.ts';
import { AuthService } from './services/AuthService.ts';
import { ConfigService } from './services/ConfigService.ts';
import { FriendService } from './services/FriendService.ts';
import { MessageService } from './services/MessageService.ts';
import { PassportAuthService } from './services/PassportAuthService.ts';
import { TeamService } from './services/TeamService.ts';
import { UserService } from './services/UserService.ts';
import type { SocketHandler } from './socket/SocketHandler.ts';

/** Every service of the server by its name. */
export interface Services {
  database: DatabaseService;
  userRepository: UserRepository;
  oauthRepository: OAuthRepository;
  teamRepository: TeamRepository;
  friendRepository: FriendRepository;
  configService: ConfigService;
  authService: AuthService;
  userService: UserService;
  passportAuthService: PassportAuthService;
  messageService: MessageService;
  teamService: TeamService;
  friendService: FriendService;
  authMiddleware: AuthMiddleware;
  domainMiddleware: DomainMiddleware;
  passportConfig: PassportConfig;
  /** Joins last, when the server has built its hub. */
  socketHandler: SocketHandler;
}

export type AppContainer = Container<Services>;

export function registerServices(container: AppContainer): void {
  container.register('database', openDatabase);
  container.register('userRepository', (c) => new UserRepository(c.resolve('database')));
  container.register('oauthRepository', (c) => new OAuthRepository(c.resolve('database')));
  container.register('teamRepository', (c) => new TeamRepository(c.resolve('database')));
  container.register('friendRepository', (c) => new FriendRepository(c.resolve('database')));
  container.register('configService', () => new ConfigService());
  container.register('authService', (c) => new AuthService(c.resolve('userRepository')));
  container.register('userService', (c) => new UserService(c.resolve('userRepository')));
  container.register(
    'passportAuthService',
    (c) => new PassportAuthService(c.resolve('userRepository'), c.resolve('oauthRepository')),
  );
  container.register('messageService', (c) => new MessageService(c.resolve('userRepository')));
  container.register('teamService', (c) => new TeamService(c.resolve('teamRepository'), c.resolve('userRepository')));
  container.register(
    'friendService',
    (c) => new FriendService(c.resolve('friendRepository'), c.resolve('userRepository')),
  );
  container.register('authMiddleware', (c) => new AuthMiddleware(c.resolve('authService')));
  container.register('domainMiddleware', () => new DomainMiddleware(config));
  container.register('passportConfig', () => new PassportConfig(config.oauth));
}

function openDatabase(): DatabaseService {
  const database = new DatabaseService();
  database.initialize();
  return database;
}
