import type { GraphicCommand } from '../../../../shared/protocol.ts';

/** The graphics that show a logo. */
const WITH_LOGO = /^(Start|End|Bug)\//;
/** None of them shows it larger. */
const WIDEST = 420;

/** By the address of the logo. */
const pictures = new Map<string, string>();

/** Logos lie on this desktop, and their addresses mean somebody else's at the hosted service: they go there themselves. */
export async function withLogos(command: GraphicCommand): Promise<GraphicCommand> {
  const { standardLogoWhiteUrl: white, standardLogoRgbUrl: rgb, ...update } = command;
  if (!WITH_LOGO.test(update.template)) return update;
  return { ...update, standardLogoWhiteUrl: await pictureOf(white), standardLogoRgbUrl: await pictureOf(rgb) };
}

/** A logo that can't be read is no reason to keep the graphic from the team. */
async function pictureOf(address: unknown): Promise<string | undefined> {
  if (typeof address !== 'string') return undefined;
  const picture = pictures.get(address) ?? (await draw(address).catch(() => undefined));
  if (picture) pictures.set(address, picture);
  return picture;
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
