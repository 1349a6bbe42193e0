/*
 * Describes the contents of the server's container as a type: Services maps each key to the type
 * of what stands under it, and AppContainer hands that map to the generic Container. The imports
 * are all type-only and are erased on compiling, so loading this module runs none of the modules
 * that it names, and those may import AppContainer in turn without a cycle at run time. The map
 * does not record when an entry joins. Code that reads one of the late ones, such as keyStore or
 * httpServer, has to run after that moment by its own arrangement.
 */
import type { Server as HttpServer } from 'node:http';
import type { PassportConfig } from './config/PassportConfig.ts';
import type { Container } from './container.ts';
import type { TricasterConnectionController } from './controllers/tricaster/TricasterConnectionController.ts';
import type { DatabaseService } from './database/DatabaseService.ts';
import type { HostedRequests } from './desktop/hosted/hostedRequests.ts';
import type { AuthMiddleware } from './middleware/AuthMiddleware.ts';
import type { DomainMiddleware } from './middleware/DomainMiddleware.ts';
import type { TeamMiddleware } from './middleware/TeamMiddleware.ts';
import type { KeyStore } from './platform/DesktopPlatform.ts';
import type { ContactRepository } from './repositories/ContactRepository.ts';
import type { FriendRepository } from './repositories/FriendRepository.ts';
import type { OAuthRepository } from './repositories/OAuthRepository.ts';
import type { TeamRepository } from './repositories/TeamRepository.ts';
import type { UserRepository } from './repositories/UserRepository.ts';
import type { AuthService } from './services/AuthService.ts';
import type { OgrafCreateService } from './services/authoring/OgrafCreateService.ts';
import type { ConfigService } from './services/ConfigService.ts';
import type { ContactService } from './services/ContactService.ts';
import type { MediaCatalogService } from './services/catalog/MediaCatalogService.ts';
import type { ApiSourceService } from './services/dataSources/ApiSourceService.ts';
import type { FriendService } from './services/FriendService.ts';
import type { MessageService } from './services/MessageService.ts';
import type { MailService } from './services/mail/MailService.ts';
import type { PassportAuthService } from './services/PassportAuthService.ts';
import type { MediaServerHostService } from './services/pool/MediaServerHostService.ts';
import type { OpenRundownService } from './services/rundown/OpenRundownService.ts';
import type { PlaylistService } from './services/rundown/PlaylistService.ts';
import type { ProjectService } from './services/rundown/ProjectService.ts';
import type { RundownReader } from './services/rundown/RundownReader.ts';
import type { LookSettings } from './services/settings/LookSettings.ts';
import type { SwitcherControlService } from './services/switchers/SwitcherControlService.ts';
import type { TricasterConnectionService } from './services/switchers/TricasterConnectionService.ts';
import type { TeamService } from './services/TeamService.ts';
import type { AccountFolders } from './services/templates/AccountFolders.ts';
import type { BucketService } from './services/templates/BucketService.ts';
import type { FileUploadService } from './services/templates/FileUploadService.ts';
import type { OgrafCatalogService } from './services/templates/OgrafCatalogService.ts';
import type { OgrafPackageService } from './services/templates/OgrafPackageService.ts';
import type { OgrafValidationService } from './services/templates/OgrafValidationService.ts';
import type { TemplateScopes } from './services/templates/TemplateScopes.ts';
import type { TemplateService } from './services/templates/TemplateService.ts';
import type { UserService } from './services/UserService.ts';
import type { CredentialVault } from './utils/secrets/credentialVault.ts';

/** Every service of the server by its name. */
export interface Services {
  /**
   * The order of the entries has no effect on the type, and says nothing of the order in which the
   * services are built. Since the class is imported as a type only, it can be named here but not
   * constructed.
   */
  database: DatabaseService;
  userRepository: UserRepository;
  /**
   * The key begins with a small "oauth" while the type is OAuthRepository; keys are matched letter
   * by letter, so the spelling here is the one that counts.
   */
  oauthRepository: OAuthRepository;
  teamRepository: TeamRepository;
  friendRepository: FriendRepository;
  contactRepository: ContactRepository;
  configService: ConfigService;
  authService: AuthService;
  userService: UserService;
  passportAuthService: PassportAuthService;
  messageService: MessageService;
  playlistService: PlaylistService;
  /** Only the hosted service has one. */
  rundownReader: RundownReader | undefined;
  projectService: ProjectService;
  openRundownService: OpenRundownService;
  teamService: TeamService;
  friendService: FriendService;
  /** The messages from the website's contact form. */
  contactService: ContactService;
  apiSourceService: ApiSourceService;
  /**
   * This is the service. The controller with the similar name, TricasterConnectionController, is
   * the type behind mediaSources, so the two keys must not be exchanged.
   */
  tricasterConnectionService: TricasterConnectionService;
  switcherControlService: SwitcherControlService;
  /** Joins when its routes are registered. */
  mediaSources: TricasterConnectionController;
  /** The folder that this desktop shares with others. */
  mediaServerHostService: MediaServerHostService;
  /** The files of all sources in one list. */
  mediaCatalogService: MediaCatalogService;
  /** Built with the first request that needs it. */
  mailService: MailService;
  bucketService: BucketService;
  /**
   * This type and the next two come from services/templates, whereas ografCreateService has its
   * type from services/authoring and its own condition for when it answers.
   */
  ografValidationService: OgrafValidationService;
  ografCatalogService: OgrafCatalogService;
  ografPackageService: OgrafPackageService;
  /** Its routes answer once it is registered. */
  ografCreateService: OgrafCreateService;
  templateService: TemplateService;
  templateScopes: TemplateScopes;
  accountFolders: AccountFolders;
  fileUploadService: FileUploadService;
  lookSettings: LookSettings;
  /**
   * The three middlewares are separate entries. The order in which a request passes them is not
   * fixed by this map, so moving these lines changes nothing.
   */
  authMiddleware: AuthMiddleware;
  domainMiddleware: DomainMiddleware;
  teamMiddleware: TeamMiddleware;
  passportConfig: PassportConfig;
  /** Seals the credentials that are stored for later use. */
  credentialVault: CredentialVault;
  /** Joins when a desktop has loaded the server. */
  keyStore: KeyStore;
  /** Joins when a desktop has loaded the server: the hosted service that it is signed in to. */
  hostedRequests: HostedRequests;
  /** Joins when the server has built it. */
  httpServer: HttpServer;
}

/**
 * Binds the generic container to this one map, so that other modules can name it without repeating
 * the type argument. A key that is renamed or given another type in Services reaches them through
 * this alias. Nothing is created here: the container itself has to be built and filled elsewhere.
 */
export type AppContainer = Container<Services>;
