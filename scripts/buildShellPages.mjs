/*
 * Bundles each shell page with Vite in memory, then replaces its script and stylesheet links by
 * the code and styles themselves. Each page is written below the output folder under its own
 * relative path. Nothing is written to disk before a page is complete, since Vite is told not to
 * write and the HTML is put together here.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { build } from 'vite';
import { quietly } from './warnings.mjs';

const root = join(import.meta.dirname, '../app');

/** The desktop opens them as files, so each holds its script, its style and its fonts. */
export const SHELL_PAGES = ['diagnostic-terminal.html', 'src/browser/toolbar.html', 'web/sign-in.html'];

export async function buildShellPages(outDir) {
  await Promise.all(SHELL_PAGES.map((page) => buildPage(page, join(outDir, page))));
}

async function buildPage(page, target) {
  const { output } = await build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    build: {
      write: false,
      target: 'chrome120',
      assetsInlineLimit: Number.POSITIVE_INFINITY,
      modulePreload: false,
      rolldownOptions: { input: join(root, page), ...quietly },
    },
  });
  // An address in the built page is the output's file name behind a slash; a chunk keeps its text
  // in `code`, an asset in `source`.
  const contentOf = (address) => {
    const file = output.find(({ fileName }) => address === `/${fileName}`);
    return file.type === 'chunk' ? file.code : file.source;
  };
  // A closing script tag within the code would end the inline element early, so its slash is
  // escaped.
  const html = output
    .find(({ fileName }) => fileName === page)
    .source.replace(
      /<script type="module"[^>]* src="([^"]+)"><\/script>/g,
      (_, address) => `<script type="module">${contentOf(address).replaceAll('</script', '<\\/script')}</script>`,
    )
    .replace(/<link rel="stylesheet"[^>]* href="([^"]+)">/g, (_, address) => `<style>${contentOf(address)}</style>`);
  await mkdir(dirname(target), { recursive: true });
  await writeFile(target, html);
}
