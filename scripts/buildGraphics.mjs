import { existsSync } from 'node:fs';
import { copyFile, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'vite';
import { quietly } from './warnings.mjs';

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..');
const sources = join(root, 'app/Templates');
const fontPackages = join(root, 'node_modules/@fontsource-variable');

/** Fonts beside every graphic, and once on the server for those that are made in the system: package, its stylesheet, and the alphabets taken from it. */
const OWN_FONTS = [
  ['instrument-sans', 'wdth.css', ['latin', 'latin-ext']],
  ['noto-sans', 'wdth.css', ['cyrillic', 'cyrillic-ext', 'greek', 'vietnamese']],
  ['noto-sans-devanagari', 'wght.css', ['devanagari']],
  ['noto-sans-arabic', 'wght.css', ['arabic']],
  ['noto-sans-hebrew', 'wdth.css', ['hebrew']],
  ['noto-sans-thai', 'wdth.css', ['thai']],
];
/**
 * A computer may have no font for these letters: until ours has come they are left out, where browsers would show boxes.
 * Not so the big ones, whose stylesheets come late: what another font shows on air by then would go and come back.
 */
const RARE = /^noto-sans-(arabic|devanagari|hebrew|thai)$/;
/** The font before all others (app/shared/fontNames.ts): its file is never asked for. */
const NO_LETTERS = `
@font-face {
  font-family: 'No Letters';
  src: url(./noto-sans-thai-thai-wdth-normal.woff2);
  unicode-range: U+F8FF;
}
`;
/** The big ones lie on the server once for all graphics, which load them for such texts. */
const EAST_ASIAN_FONTS = ['jp', 'kr', 'sc'];
/** What the designer offers beside Inter (app/shared/designer/fonts.ts); several packages are one font to it. */
const DESIGNER_FONTS = {
  'instrument-sans': [['instrument-sans', 'wght.css']],
  'ibm-plex-sans': [['ibm-plex-sans', 'wght.css']],
  'noto-sans': [
    ['noto-sans', 'wght.css'],
    ...['arabic', 'devanagari', 'hebrew', 'thai'].map((script) => [`noto-sans-${script}`, 'wght.css', [script]]),
  ],
};

/** Writes the finished template folders, each whole by itself, below `outDir`. */
export async function buildGraphics(outDir) {
  const folders = (await readdir(sources, { withFileTypes: true })).filter((entry) => entry.isDirectory());
  const fonts = await readFonts(OWN_FONTS);
  await Promise.all([
    ...folders.map((folder) => buildFolder(folder.name, join(outDir, folder.name), fonts)),
    writeFonts({ ...fonts, css: fonts.css + NO_LETTERS }, 'common.css', join(outDir, '_fonts')),
    ...EAST_ASIAN_FONTS.map((script) => writeSharedFont(script, join(outDir, '_fonts'))),
    writeEmoji(join(outDir, '_fonts')),
  ]);
}

/** The elements of graphics that are made in the system: each is the text that a new graphic's own values are put before. */
export async function buildAuthoredElements(outDir) {
  const sources = join(root, 'app/graphics');
  const [simple, designed, texts] = await Promise.all([
    bundle(join(sources, 'authored/simple.ts')),
    bundle(join(sources, 'designer/TorvaDesignedGraphic.ts')),
    bundleText(join(sources, 'designer/textUnits.ts'), { formats: ['iife'], name: 'TEXT_ANIMATION' }),
  ]);
  await mkdir(outDir, { recursive: true });
  await writeFile(join(outDir, 'simple.mjs'), simple);
  await writeFile(join(outDir, 'designed.mjs'), texts.replace(/^var /, 'const ') + designed);
}

/** The stylesheets and files of the designer's fonts, under the names by which one chooses them. */
export async function writeDesignerFonts(outDir) {
  const write = async ([name, packages]) => {
    const fonts = await readFonts(packages);
    const css = fonts.css.replace(/'([\w ]+?)( Arabic| Devanagari| Hebrew| Thai)? Variable'/g, "'$1'");
    await writeFonts({ ...fonts, css }, `${name}.css`, outDir);
  };
  await Promise.all(Object.entries(DESIGNER_FONTS).map(write));
}

/** A folder may hold several graphics with the same fields: each has its manifest, its module, its page and its picture. */
async function buildFolder(name, target, fonts) {
  const source = join(sources, name);
  const files = (await readdir(source)).filter((file) => file.endsWith('.ograf.json'));
  const manifests = await Promise.all(files.map((file) => readManifest(join(source, file))));
  const hasPages = manifests.some(({ v_torva }) => v_torva.legacyEntry);
  await mkdir(target, { recursive: true });
  await Promise.all([
    ...manifests.map((manifest, i) => buildGraphic(source, files[i], manifest, target)),
    hasPages && writeFile(join(target, 'template-placement.json'), placementSource(manifests[0])),
    writeFonts(fonts, 'fonts.css', target),
  ]);
}

async function buildGraphic(source, manifestFile, manifest, target) {
  const pictures = [thumbnailOf(manifest)].filter((file) => existsSync(join(source, file)));
  manifest.thumbnails = pictures.map((file) => ({ file, resolution: { width: 320, height: 180 } }));
  const code = await bundle(join(source, manifest.main.replace('.mjs', '.ts')));
  await Promise.all([
    writeFile(join(target, manifest.main), code),
    writeFile(join(target, manifestFile), `${JSON.stringify(manifest, null, 2)}\n`),
    writeFile(join(target, manifest.v_torva.legacyEntry ?? 'wrapper.html'), pageSource(manifest)),
    ...pictures.map((file) => copyFile(join(source, file), join(target, file))),
  ]);
}

/** What several graphics have is named in their manifests by `$ref`: a field, or all fields of another manifest. */
async function readManifest(file) {
  const manifest = JSON.parse(await readFile(file, 'utf8'));
  if (manifest.schema.$ref) manifest.schema = (await readManifest(join(dirname(file), manifest.schema.$ref))).schema;
  const fields = manifest.schema.properties;
  for (const [name, { $ref, ...own }] of Object.entries(fields)) {
    if ($ref) fields[name] = { ...JSON.parse(await readFile(join(dirname(file), $ref), 'utf8')), ...own };
  }
  return manifest;
}

/** Taken by takeThumbnails.mjs. */
export function thumbnailOf({ main }) {
  return main.replace('graphic', 'thumbnail').replace('.mjs', '.webp');
}

async function bundle(entry) {
  return withPlainExport(await bundleText(entry, { formats: ['es'] }));
}

async function bundleText(entry, library) {
  const { output } = (
    await build({
      root,
      configFile: false,
      logLevel: 'warn',
      build: {
        write: false,
        target: 'esnext',
        minify: false,
        cssMinify: true,
        lib: { entry, ...library },
        rolldownOptions: quietly,
      },
    })
  )[0];
  return output[0].code;
}

/** OGraf hosts look for `export default` in the text; bundlers write it as a list of names. */
function withPlainExport(code) {
  const plain = code.replace(/export\s*\{\s*([\w$]+) as default\s*\};?\s*$/, 'export default $1;\n');
  if (!/export default [\w$]+;\n$/.test(plain)) throw new Error('The bundle has no default export at its end');
  return plain;
}

/** Shows the graphic by itself; whoever frames the page plays it, once `ografReady` has settled. */
function pageSource(manifest) {
  const tag = manifest.id.replace('com.torva.', 'torva-');
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>${manifest.name}</title>
<link rel="preload" href="instrument-sans-latin-wdth-normal.woff2" as="font" type="font/woff2" crossorigin>
<style>html, body { width: 1920px; height: 1080px; margin: 0; overflow: hidden; background: transparent }</style>
</head>
<body>
<script type="module">
import Graphic from './${manifest.main}';
customElements.define('${tag}', Graphic);
const graphic = document.body.appendChild(document.createElement('${tag}'));
window.ografReady = graphic.load({ renderType: 'realtime', renderCharacteristics: { resolution: { width: 1920, height: 1080 } } })
  .then((result) => { window.ografComponent = graphic; return result; });
</script>
</body>
</html>
`;
}

/** What the template list reads beside a page that is no OGraf folder of its own. */
function placementSource(manifest) {
  const { placement, ...fields } = manifest.schema.properties;
  const { x, y, origin } = placement?.default ?? { x: 0, y: 0, origin: 'top-left' };
  const metadata = {
    fields: Object.keys(fields),
    defaultValues: Object.fromEntries(Object.entries(fields).map(([name, field]) => [name, field.default])),
    defaultPlacement: `${x},${y},${origin}`,
    defaultDuration: manifest.v_torva.defaultDuration,
  };
  return `${JSON.stringify(metadata, null, 4)}\n`;
}

/** The faces of the wanted alphabets: their rules and files, with the licence of each package. */
async function readFonts(wanted) {
  const found = await Promise.all(
    wanted.map(async ([name, stylesheet, alphabets]) => {
      const css = await readFile(join(fontPackages, name, stylesheet), 'utf8');
      const faces = css
        .split(/(?=\/\* )/)
        .filter((face) => !alphabets || alphabets.some((it) => isAlphabet(face, name, it)));
      return {
        name,
        faces: RARE.test(name) ? faces.map((face) => face.replace('display: swap', 'display: block')) : faces,
      };
    }),
  );
  return {
    css: found
      .flatMap(({ faces }) => faces)
      .join('')
      .replaceAll('./files/', './'),
    files: found.flatMap(({ name, faces }) =>
      faces.map((face) => join(fontPackages, name, 'files', /files\/([^)]+)\)/.exec(face)[1])),
    ),
    licences: [...new Set(found.map(({ name }) => name))],
  };
}

function isAlphabet(face, name, alphabet) {
  return new RegExp(`^/\\* ${name}-${alphabet}-(wdth|wght)-normal `).test(face);
}

async function writeFonts(fonts, stylesheet, target) {
  await mkdir(target, { recursive: true });
  await Promise.all([
    writeFile(join(target, stylesheet), fonts.css),
    ...fonts.files.map((file) => copyFile(file, join(target, file.split(/[\\/]/).at(-1)))),
    ...fonts.licences.map((name) => copyFile(join(fontPackages, name, 'LICENSE'), join(target, `LICENSE-${name}.txt`))),
  ]);
}

async function writeSharedFont(script, target) {
  await writeFonts(await readFonts([[`noto-sans-${script}`, 'wght.css']]), `${script}.css`, target);
}

/** All in one file: a flag, or an astronaut with her skin, is made of several signs. */
async function writeEmoji(target) {
  const source = join(root, 'node_modules/@fontsource/noto-color-emoji');
  const file = 'noto-color-emoji-emoji-400-normal.woff2';
  await mkdir(target, { recursive: true });
  await Promise.all([
    writeFile(join(target, 'emoji.css'), `@font-face { font-family: 'Noto Color Emoji'; src: url(./${file}) }\n`),
    copyFile(join(source, 'files', file), join(target, file)),
    copyFile(join(source, 'LICENSE'), join(target, 'LICENSE-noto-color-emoji.txt')),
  ]);
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  await buildGraphics(resolve(process.argv[2] ?? join(root, 'dist/app/Templates')));
}
