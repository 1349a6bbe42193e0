/*
 * Decides which sign-in providers are available and hands them out by name. The constructor only
 * stores settings and addresses; initialize builds a provider for each one whose settings suffice
 * and warns about the others. Until it has run, the list is empty and every lookup throws.
 */
import type { Config } from './index.ts';
import { type FacebookAddresses, facebookProvider } from './oauth/facebook.ts';
import { appleProvider, googleProvider, type OpenIdAddresses } from './oauth/openId.ts';
import type { OAuthProvider, ProviderName } from './oauth/provider.ts';

export interface ProviderAddresses {
  google: OpenIdAddresses;
  apple: OpenIdAddresses;
  facebook: FacebookAddresses;
}

/**
 * The issuer serves twice: identity tokens must name it, and for Apple it is also the audience of
 * the signed client secret.
 */
const PROVIDER_ADDRESSES: ProviderAddresses = {
  google: {
    consent: 'https://accounts.google.com/o/oauth2/v2/auth',
    token: 'https://oauth2.googleapis.com/token',
    issuer: 'https://accounts.google.com',
  },
  apple: {
    consent: 'https://appleid.apple.com/auth/authorize',
    token: 'https://appleid.apple.com/auth/token',
    issuer: 'https://appleid.apple.com',
  },
  facebook: {
    consent: 'https://www.facebook.com/dialog/oauth',
    token: 'https://graph.facebook.com/oauth/access_token',
    profile: 'https://graph.facebook.com/me',
  },
};

/** The providers that people can sign in with, as far as the settings name a client for them. */
export class PassportConfig {
  private readonly providers = new Map<ProviderName, OAuthProvider>();

  /**
   * The addresses can be replaced, which lets a caller point the sign-in at other servers.
   */
  constructor(
    private readonly settings: Config['oauth'],
    private readonly addresses = PROVIDER_ADDRESSES,
  ) {}

  initialize(): void {
    const { google, apple, facebook } = this.settings;
    // Settings that are not set arrive as empty strings, so a plain truth test finds them.
    if (google.clientID && google.clientSecret) {
      this.providers.set('google', googleProvider(google, this.addresses.google));
    } else console.warn('[Passport] Google OAuth not configured - skipping');
    // Apple has no fixed secret to test for: its provider signs a fresh one for each sign-in, with
    // the team ID as issuer.
    if (apple.clientID && apple.teamID) this.providers.set('apple', appleProvider(apple, this.addresses.apple));
    else console.warn('[Passport] Apple OAuth not configured - skipping');
    if (facebook.clientID && facebook.clientSecret) {
      this.providers.set('facebook', facebookProvider(facebook, this.addresses.facebook));
    } else console.warn('[Passport] Facebook OAuth not configured - skipping');
  }

  getConfiguredProviders(): ProviderName[] {
    // In the order of initialize: with Google and Facebook set up, this gives ['google',
    // 'facebook'].
    return [...this.providers.keys()];
  }

  providerNamed(name: ProviderName): OAuthProvider {
    const provider = this.providers.get(name);
    if (!provider) throw new Error(`Sign-in with ${name} is not configured`);
    return provider;
  }
}
