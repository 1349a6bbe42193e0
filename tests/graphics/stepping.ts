import type { CDPSession, Page } from 'playwright-core';
import sharp from 'sharp';

/** What the picture is at a time after the graphic was played, in grey and small. */
export type Step = (time: number) => Promise<Buffer>;

/**
 * Plays a graphic the way a video export does: its time stands still, and for every picture each of its animations is
 * put where it belongs.
 */
export async function playInSteps(page: Page): Promise<Step> {
  const devtools = await page.context().newCDPSession(page);
  const animations: string[] = [];
  devtools.on('Animation.animationStarted', ({ animation }) => animations.push(animation.id));
  const another = () => new Promise((resolve) => devtools.once('Animation.animationStarted', resolve));
  await devtools.send('Animation.enable');
  await devtools.send('Animation.setPlaybackRate', { playbackRate: 0 });
  await Promise.all([another(), page.evaluate('void window.ografComponent.playAction({})')]);
  const all = await page.evaluate<number>('window.ografComponent.shadowRoot.getAnimations().length');
  while (animations.length < all) await another();

  return async (currentTime) => {
    await devtools.send('Animation.seekAnimations', { animations, currentTime });
    return smallPicture(devtools);
  };
}

/** What a page shows now, as it is taken in steps. */
export async function pictureOf(page: Page): Promise<Buffer> {
  const devtools = await page.context().newCDPSession(page);
  return smallPicture(devtools);
}

async function smallPicture(devtools: CDPSession): Promise<Buffer> {
  const clip = { x: 0, y: 0, width: 1920, height: 1080, scale: 0.25 };
  const { data } = await devtools.send('Page.captureScreenshot', { clip });
  return sharp(Buffer.from(data, 'base64')).greyscale().raw().toBuffer();
}

/** By how much two pictures differ, on average of all points; not by what is only rounded otherwise. */
export function difference(one: Buffer, other: Buffer): number {
  return one.reduce((sum, value, i) => sum + Math.max(0, Math.abs(value - other[i]!) - 2), 0) / one.length;
}

/**
 * Whether nobody could tell two pictures apart. A browser may round an edge to the next pixel, however long the edge is:
 * a quarter of a point here, and so of what lies between black and white.
 */
export function areAlike(one: Buffer, other: Buffer): boolean {
  const unlike = one.filter((value, i) => Math.abs(value - other[i]!) > 64);
  return unlike.length < 10 && difference(one, other) < 0.05;
}
