import type { GraphicData } from '../shared/graphicPage.ts';
import { isDark } from './contrast.ts';

/** Shows the logo that suits the ground, or none; settles when its size is known. */
export async function showLogo(image: HTMLImageElement, data: GraphicData, ground: string) {
  const wanted = isDark(ground)
    ? [data.standardLogoWhiteUrl, data.standardLogoRgbUrl]
    : [data.standardLogoRgbUrl, data.standardLogoWhiteUrl];
  const address = wanted.find(Boolean);
  if (address && address !== image.getAttribute('src')) image.src = address;
  const found =
    Boolean(address) &&
    (await image.decode().then(
      () => true,
      () => false,
    ));
  image.hidden = !found;
}
