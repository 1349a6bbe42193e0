import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig } from 'vite';
import { SHELL_PAGES } from './scripts/buildShellPages.mjs';

const root = join(import.meta.dirname, 'app');
const ownPages = readdirSync(root).filter((file) => file.endsWith('.html') && !SHELL_PAGES.includes(file));
const pages = [...ownPages, 'studioclock/index.html'];

/** The operator's pages; their assets are served below `/dist/`. */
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
      input: pages.map((page) => join(root, page)),
      external: /^three(\/|$)/, // the planner's import map says where it is
      onwarn: (warning, warn) => {
        if (warning.code !== 'MODULE_LEVEL_DIRECTIVE') warn(warning);
      },
    },
  },
});
