import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig } from 'vite';
import { SHELL_PAGES } from './scripts/buildShellPages.mjs';
import { quietly } from './scripts/warnings.mjs';

const root = join(import.meta.dirname, 'app');
const ownPages = readdirSync(root).filter((file) => file.endsWith('.html') && !SHELL_PAGES.includes(file));
const pages = [...ownPages, 'studioclock/index.html'];
const website = [
  'styles/main.css',
  'styles/home.css',
  'styles/features.css',
  'styles/downloads.css',
  'styles/workspace.css',
  'styles/admin.css',
  'styles/unsubscribe.css',
  'scripts/main.ts',
  'scripts/formHandler.ts',
  'scripts/dashboardManager.ts',
  'scripts/teamManager.ts',
].map((file) => `web/src/${file}`);

/** The operator's pages, and the website's scripts and styles; their assets are served below `/dist/`. */
export default defineConfig({
  root,
  base: '/dist/',
  publicDir: false,
  build: {
    emptyOutDir: false,
    manifest: true,
    target: 'chrome120',
    modulePreload: { polyfill: false },
    rolldownOptions: {
      input: [...pages, ...website].map((file) => join(root, file)),
      external: /^three(\/|$)/, // the planner's import map says where it is
      ...quietly,
    },
  },
});
