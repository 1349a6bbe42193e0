import { readFileSync } from 'node:fs';
import { messageOf } from '../utils/errors.ts';

export interface MenuItem {
  label: string;
  url: string;
  id: string;
}

export interface MenuConfig {
  mainMenu: MenuItem[];
  dashboardMenu: MenuItem[];
  adminMenu: MenuItem[];
}

const MENU_FILE = new URL('../../web/public/config/menuLinks.json', import.meta.url);

export const link = (label: string, url: string): MenuItem => ({ label, url, id: label.toLowerCase() });

export const FALLBACK_MAIN_MENU = [
  link('Home', '/'),
  link('Features', '/features'),
  link('Downloads', '/downloads'),
  link('Contact', '/contact'),
];

/** The menus of the site's menu file. Each server has some of its own in case that can't be read. */
export function readMenus(fallback: MenuConfig): MenuConfig {
  try {
    return JSON.parse(readFileSync(MENU_FILE, 'utf8'));
  } catch (error) {
    console.error('[Server] Failed to load menu configuration:', messageOf(error));
    return fallback;
  }
}
