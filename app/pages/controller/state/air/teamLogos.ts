import { playsIn } from '../../../../shared/air.ts';
import type { GraphicCommand } from '../../../../shared/protocol.ts';
import { sleep } from '../../../shared/sleep.ts';
import { desk } from '../desk.ts';

/** The team doesn't wait longer: a logo that comes later goes along when it is reminded of the air. */
const PATIENCE_MS = 2000;

/** By the width and address of the logo; empty while it is being fetched. */
const pictures = new Map<string, string>();

/** Logos lie on this desktop, and their addresses mean somebody else's at the hosted service: they go there themselves. */
export async function withLogos(command: GraphicCommand): Promise<GraphicCommand> {
  const { standardLogoWhiteUrl, standardLogoRgbUrl, ...update } = command;
  const width = desk.get().templates.get(update.template)?.templateDescriptor?.schema?.v_logo_width;
  if (!playsIn(update) || !width) return update;
  const addresses = [standardLogoWhiteUrl, standardLogoRgbUrl];
  const [white, rgb] = await Promise.all(addresses.map((address) => pictureOf(address, width)));
  return { ...update, standardLogoWhiteUrl: white, standardLogoRgbUrl: rgb };
}

/** A logo that can't be read is no reason to keep the graphic from the team. */
async function pictureOf(address: unknown, width: number): Promise<string | undefined> {
  if (typeof address !== 'string') return undefined;
  const key = `${width} ${address}`;
  if (!pictures.has(key)) {
    pictures.set(key, '');
    const drawn = draw(address, width).then(
      (picture) => void pictures.set(key, picture),
      () => void pictures.delete(key),
    );
    await Promise.race([drawn, sleep(PATIENCE_MS)]);
  }
  return pictures.get(key) || undefined;
}

async function draw(address: string, width: number): Promise<string> {
  const logo = new Image();
  logo.src = address;
  await logo.decode();
  const scale = Math.min(1, width / logo.naturalWidth);
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(logo.naturalWidth * scale);
  canvas.height = Math.ceil(logo.naturalHeight * scale);
  canvas.getContext('2d')!.drawImage(logo, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/webp');
}
