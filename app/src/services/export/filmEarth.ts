import type { ExportSettings } from './exportSettings.ts';
import { FilmedGraphic } from './FilmedGraphic.ts';
import type { Pictures } from './Pictures.ts';

/** It draws by WebGL in some versions, and computers without a graphics card are to film it too. */
const WITH_WEBGL = ['--ignore-gpu-blocklist', '--enable-unsafe-swiftshader', '--enable-webgl'];

/** Has the earth draw one whole turn, picture by picture. Gives the film's pictures a second. */
export async function filmEarth(
  settings: ExportSettings,
  pictures: Pictures,
  onOpen: (graphic: FilmedGraphic) => void,
): Promise<number> {
  const earth = await FilmedGraphic.open(settings, { by: 'screenshots', scale: 1, switches: WITH_WEBGL });
  onOpen(earth);
  pictures.checkpoint();
  pictures.report(4, 'preparing', 'Loading graphic');
  await earth.load();
  pictures.report(8, 'preparing', 'Graphic ready');
  const info = await earth.run('await graphic.prepare(); return graphic.exportInfo');
  const { fps: own, seconds } = info as { fps: number; seconds: number };
  const fps = own > 0 ? own : settings.fps;
  const count = Math.max(1, Math.round(seconds * fps));
  for (let i = 0; i < count; i++) {
    pictures.checkpoint();
    const picture = String(await earth.run(`return graphic.renderFrame(${i / fps})`));
    await pictures.add(Buffer.from(picture.slice(picture.indexOf(',') + 1), 'base64'));
    pictures.report(8 + (82 * (i + 1)) / count, 'rendering', `Frame ${i + 1}/${count}`);
  }
  return fps;
}
