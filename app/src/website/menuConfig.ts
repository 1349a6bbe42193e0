import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { config } from '../config/index.ts';

export interface MenuLink {
  label: string;
  url: string;
  id: string;
}

export interface MenuConfig {
  mainMenu: MenuLink[];
  dashboardMenu: MenuLink[];
  adminMenu: MenuLink[];
}

const link = (label: string, url: string, id: string): MenuLink => ({ label, url, id });

const FALLBACK: MenuConfig = {
  mainMenu: [
    link('Home', '/', 'home'),
    link('Features', '/features', 'features'),
    link('Downloads', '/downloads', 'downloads'),
    link('Contact', '/contact', 'contact'),
  ],
  dashboardMenu: [link('Features', '/features', 'features')],
  adminMenu: [
    link('Mail', '/admin#mail', 'mail'),
    link('Broadcasts', '/admin#broadcasts', 'broadcasts'),
    link('Users', '/admin#users', 'users'),
    link('Dashboard', '/dashboard', 'dashboard'),
  ],
};

function readMenus(): MenuConfig {
  try {
    return JSON.parse(readFileSync(join(config.paths.base, 'web/public/config/menuLinks.json'), 'utf8'));
  } catch (error) {
    console.error('[Server] Failed to load menu configuration:', error);
    return FALLBACK;
  }
}

/** The website's menus, read once. */
export const menuConfig = readMenus();
