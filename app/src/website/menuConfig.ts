import { FALLBACK_MAIN_MENU, link, readMenus } from './menus.ts';

/** The website's menus, read once. */
export const menuConfig = readMenus({
  mainMenu: FALLBACK_MAIN_MENU,
  dashboardMenu: [link('Features', '/features')],
  adminMenu: [
    link('Mail', '/admin#mail'),
    link('Broadcasts', '/admin#broadcasts'),
    link('Users', '/admin#users'),
    link('Dashboard', '/dashboard'),
  ],
});
