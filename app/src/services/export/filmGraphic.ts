import { longestHold } from '../../../shared/exports.ts';
import { CannotPaintError } from '../../platform/film/FilmPage.ts';
import type { ExportSettings } from './exportSettings.ts';
import { FilmedGraphic, type Way } from './FilmedGraphic.ts';
import type { Pictures } from './Pictures.ts';

/** Added to a way in or out, for what follows the last move. */
const ANIMATION_SETTLE_MS = 1000;
/** For graphics that move by scripts alone. */
const SCRIPTED_WAY_MS = 1500;
/** Before it is filmed, a graphic passes through its hold in steps of this length. */
const REHEARSAL_STEP_MS = 250;

interface Ways {
  wayIn: Way;
  wayOut: Way;
}

const lengthOf = ({ length }: Way) => (length > 0 ? length + ANIMATION_SETTLE_MS : SCRIPTED_WAY_MS);

/** A bar that counts an hour down is on its way in for an hour: no film takes more of a way than of a hold. */
const bounded = (way: Way, fps: number): Way => ({ ...way, length: Math.min(way.length, longestHold(fps) * 1000) });

/** Takes a graphic's pictures from an empty second before it comes in to an empty second after it has left. */
export async function filmGraphic(
  settings: ExportSettings,
  pictures: Pictures,
  onOpen: (graphic: FilmedGraphic) => void,
): Promise<void> {
  const open = async (by: 'painter' | 'screenshots') => {
    const graphic = await FilmedGraphic.open(settings, { by, scale: settings.scale, switches: [] });
    onOpen(graphic);
    pictures.checkpoint();
    return graphic;
  };
  let graphic = await open('painter').catch((error) => {
    if (error instanceof CannotPaintError) return open('screenshots');
    throw error;
  });
  pictures.report(4, 'preparing', 'Loading graphic');
  const ways = await rehearse(graphic, settings);
  if (graphic.page.missesPictures) {
    await graphic.page.close();
    graphic = await open('screenshots');
  }
  await graphic.load();
  pictures.report(8, 'preparing', 'Graphic ready');
  await film(graphic, ways, settings, pictures);
}

/** Only a graphic that has been played tells how long it takes to come and to leave. */
async function rehearse(graphic: FilmedGraphic, { duration, fps }: ExportSettings): Promise<Ways> {
  await graphic.load();
  await graphic.hold();
  await graphic.play();
  const wayIn = bounded(await graphic.measure(), fps);
  for (let time = 0; time < lengthOf(wayIn) + duration; time += REHEARSAL_STEP_MS) {
    await graphic.advance(REHEARSAL_STEP_MS);
  }
  await graphic.stop();
  return { wayIn, wayOut: bounded(await graphic.measure(), fps) };
}

async function film(
  graphic: FilmedGraphic,
  { wayIn, wayOut }: Ways,
  { fps, duration }: ExportSettings,
  pictures: Pictures,
): Promise<void> {
  const second = Math.ceil(fps);
  const countOf = (length: number) => Math.ceil((length * fps) / 1000);
  /** Of the pictures since the graphic was played, each shows its own moment: steps of one length would run ahead, or stay behind. */
  let shown = 0;
  const momentOf = (picture: number) => Math.round((picture * 1000) / fps);
  const goToNext = () => graphic.advance(momentOf(++shown) - momentOf(shown - 1));
  const take = async (percent: number) => {
    pictures.checkpoint();
    await pictures.add(await graphic.takePicture());
    pictures.report(percent, 'rendering', `Frame ${pictures.count}`);
  };
  /** All its pictures, with the time that passes before each. */
  const stage = async (count: number, from: number, to: number) => {
    for (let i = 1; i <= count; i++) {
      await goToNext();
      await take(from + ((to - from) * i) / count);
    }
  };

  await graphic.hold();
  for (let i = 1; i <= second; i++) await take(8 + (7 * i) / fps);
  await graphic.play();
  await take(15);
  await stage(countOf(lengthOf(wayIn)) - 1, 15, 35);
  await stage(countOf(duration), 35, 70);
  await goToNext();
  await graphic.stop();
  await take(70);
  await stage(countOf(lengthOf(wayOut)) - 1, 70, 85);
  if (wayOut.moves) await stage(1, 85, 85);
  await graphic.clear();
  await stage(second, 85, 90);
}
