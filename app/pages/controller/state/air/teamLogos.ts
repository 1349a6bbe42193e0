import { playsIn } from '../../../../shared/air.ts';
import type { GraphicCommand } from '../../../../shared/protocol.ts';
import { sleep } from '../../../shared/sleep.ts';

/** The graphics that show a logo. */
const WITH_LOGO = /^(Start|End|Bug)\//;
/** None of them shows it larger. */
const WIDEST = 420;

/** The team doesn't wait longer: a logo that comes later goes along when it is reminded of the air. */
const PATIENCE_MS = 2000;

/** By the address of the logo; empty while it is being fetched. */
const pictures = new Map<string, string>();

/** Logos lie on this desktop, and their addresses mean somebody else's at the hosted service: they go there themselves. */
export async function withLogos(command: GraphicCommand): Promise<GraphicCommand> {
  const { standardLogoWhiteUrl, standardLogoRgbUrl, ...update } = command;
  if (!playsIn(update) || !WITH_LOGO.test(update.template)) return update;
  const [white, rgb] = await Promise.all([standardLogoWhiteUrl, standardLogoRgbUrl].map(pictureOf));
  return { ...update, standardLogoWhiteUrl: white, standardLogoRgbUrl: rgb };
}

/** A logo that can't be read is no reason to keep the graphic from the team. */
async function pictureOf(address: unknown): Promise<string | undefined> {
  if (typeof address !== 'string') return undefined;
  if (!pictures.has(address)) {
    pictures.set(address, '');
    const drawn = draw(address).then(
      (picture) => void pictures.set(address, picture),
      () => void pictures.delete(address),
    );
    await Promise.race([drawn, sleep(PATIENCE_MS)]);
  }
  return pictures.get(address) || undefined;
}

async function draw(address: string): Promise<string> {
  const logo = new Image();
  logo.src = address;
  await logo.decode();
  const scale = Math.min(1, WIDEST / logo.naturalWidth);
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(logo.naturalWidth * scale);
  canvas.height = Math.ceil(logo.naturalHeight * scale);
  canvas.getContext('2d')!.drawImage(logo, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/webp');
}
