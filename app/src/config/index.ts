import { randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { GROQ, OPENAI } from '../../shared/assistant.ts';
import { SESSION_SECONDS } from '../../shared/session.ts';
import { leadingInteger } from '../utils/looseValues.ts';
import { isDesktopRuntime } from './runtime.ts';

export { isDesktopRuntime };

/** For the way through another service's sign-in. How long somebody stays signed in is `SESSION_SECONDS`. */
const SIGN_IN_MS = 24 * 60 * 60 * 1000;

const setting = (name: string): string | undefined => process.env[name] || undefined;
/** Lives as long as the process: what it signed is refused after a restart. */
const drawnSecret = () => randomBytes(48).toString('base64url');

function desktopDataFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', 'Torva');
  if (process.platform === 'win32') return join(setting('APPDATA') ?? join(homedir(), 'AppData', 'Roaming'), 'Torva');
  return join(homedir(), '.torva');
}

/** Other people may use the same computer: what an operator keeps is his own, also in folders of older versions. */
function makePrivateFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
  chmodSync(path, 0o700);
}

function buildPaths() {
  const base = fileURLToPath(new URL('../../', import.meta.url)).replace(/[\\/]$/, '');
  const data = isDesktopRuntime() ? desktopDataFolder() : (setting('TORVA_HOSTED_DATA') ?? base);
  if (isDesktopRuntime()) makePrivateFolder(data);
  else mkdirSync(data, { recursive: true });
  return {
    base,
    data,
    templates: join(data, 'Templates'),
    userTemplates: join(data, 'UserTemplates'),
    projects: join(data, 'Projects'),
    exports: join(data, 'exports'),
    fonts: join(data, 'Fonts'),
    logos: join(data, 'Logos'),
    resources: join(data, 'Resources'),
    functions: join(data, 'Functions'),
    config: join(data, 'config.json'),
    appSourceTemplates: join(base, 'Templates'),
    appSourceLogos: join(base, 'Logos'),
    appSourceFonts: join(base, 'Fonts'),
    appSourceResources: join(base, 'Resources'),
    appSourceFunctions: join(base, 'Functions'),
    appSourceConfig: join(base, 'config.json'),
  };
}

/** The render domain, where the hosted service has a host of its own for it. */
function ownRenderHost(website: string): string | undefined {
  const host = setting('RENDER_DOMAIN');
  return isDesktopRuntime() || host === website || host === setting('APP_DOMAIN') ? undefined : host;
}

/** Where people find the website; what they get sent links to it. */
function publicAddress(): string {
  const address = setting('PUBLIC_BASE_URL') ?? `https://${setting('WEBSITE_DOMAIN') ?? 'localhost'}`;
  if (!/^https?:$/.test(URL.parse(address)?.protocol ?? ''))
    throw new Error(`PUBLIC_BASE_URL must be a whole address such as https://torva.example, not "${address}"`);
  return address.replace(/\/$/, '');
}

/** Where the outputs of teams open, if that is on another host than the website. */
function outputsAddress(website: string, renderHost: string | undefined): string | undefined {
  return renderHost && Object.assign(new URL(website), { host: renderHost }).origin;
}

function buildConfig() {
  const paths = buildPaths();
  const address = publicAddress();
  const website = setting('WEBSITE_DOMAIN') ?? new URL(address).host;
  const renderHost = ownRenderHost(website);
  const callback = (provider: string) =>
    setting(`${provider.toUpperCase()}_CALLBACK_URL`) ?? `${address}/api/auth/${provider}/callback`;
  return {
    server: { port: Number(setting('PORT') ?? 9156), host: setting('HOST') ?? '0.0.0.0' },
    database: { path: resolve(setting('DATABASE_PATH') ?? join(paths.data, 'database.sqlite')) },
    jwt: { secret: setting('JWT_SECRET') ?? drawnSecret(), expiresIn: SESSION_SECONDS },
    auth: { recoveryCodeTTLHours: leadingInteger(setting('RECOVERY_CODE_TTL_HOURS') ?? '0') },
    socketio: { cors: { origin: '*', methods: ['GET', 'POST'] }, pingTimeout: 60_000, pingInterval: 25_000 },
    domains: {
      app: setting('APP_DOMAIN') ?? website,
      website,
      render: setting('RENDER_DOMAIN') ?? website,
      renderHost,
      cookieDomain: setting('COOKIE_DOMAIN') ?? null,
    },
    publicAddress: address,
    outputsAddress: outputsAddress(address, renderHost),
    paths,
    /** Services that asset proxies fetch from. Without a host no 3D model is allowed. */
    assetServices: {
      fontStyles: setting('TORVA_FONT_STYLES_ORIGIN') ?? 'https://fonts.googleapis.com',
      fontFiles: setting('TORVA_FONT_FILES_ORIGIN') ?? 'https://fonts.gstatic.com',
      modelHost: setting('TORVA_MODEL_HOST'),
    },
    /** The public providers of the designer's assistant. */
    assistant: {
      groqOrigin: setting('TORVA_GROQ_ORIGIN') ?? new URL(GROQ).origin,
      openAiOrigin: setting('TORVA_OPENAI_ORIGIN') ?? new URL(OPENAI).origin,
    },
    /** Whether the desktop tells the private networks around it that its music player is there. */
    hasMusicDiscovery: setting('TORVA_MUSIC_DISCOVERY') !== 'false',
    cache: { staticMaxAge: 0 },
    messages: { maxHistory: 100 },
    session: {
      secret: setting('SESSION_SECRET') ?? drawnSecret(),
      resave: false,
      saveUninitialized: false,
      cookie: {
        secure: process.env.NODE_ENV === 'production',
        httpOnly: true,
        sameSite: 'lax' as const,
        maxAge: SIGN_IN_MS,
      },
    },
    oauth: {
      google: {
        clientID: setting('GOOGLE_CLIENT_ID') ?? '',
        clientSecret: setting('GOOGLE_CLIENT_SECRET') ?? '',
        callbackURL: callback('google'),
      },
      apple: {
        clientID: setting('APPLE_CLIENT_ID') ?? '',
        teamID: setting('APPLE_TEAM_ID') ?? '',
        keyID: setting('APPLE_KEY_ID') ?? '',
        privateKeyLocation: setting('APPLE_PRIVATE_KEY_LOCATION') ?? '',
        callbackURL: callback('apple'),
      },
      facebook: {
        clientID: setting('FACEBOOK_CLIENT_ID') ?? '',
        clientSecret: setting('FACEBOOK_CLIENT_SECRET') ?? '',
        callbackURL: callback('facebook'),
      },
    },
  };
}

export type Config = ReturnType<typeof buildConfig>;

/** The server's settings, read from the environment once; nobody changes them. */
export const config: Config = buildConfig();
