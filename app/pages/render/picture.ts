import { PICTURE, type PictureReport, TEST_PICTURE } from '../../shared/protocol.ts';
import type { RenderAddress } from './address.ts';
import { shownBackground } from './background.ts';

/** What may stand in the picture beside graphics, in the order in which it covers the rest. */
const OTHERS: [selector: string, name: string][] = [
  ['#test-pattern', TEST_PICTURE],
  ['body > canvas', 'Web page'],
  ['#media > :not(.waiting)', 'Clip'],
];

/** What viewers see of this output. */
function pictureOf({ output, ndi }: RenderAddress): PictureReport {
  const isThere = (selector: string) => document.querySelector(selector) !== null;
  return {
    itemId: PICTURE,
    output,
    isPainted: ndi,
    // Of many pages one is enough to tell of every graphic.
    hasGraphics: ndi && isThere('#graphics > :not(.waiting)'),
    besides: OTHERS.filter(([selector]) => isThere(selector)).map(([, name]) => name),
    awaited: ndi ? awaitedClips() : [],
    ground: shownBackground(),
  };
}

/** One that lost its pictures stands until others come. */
function awaitedClips(): string[] {
  const ids = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(selector)].map(({ dataset }) => dataset.clip!);
  const standing = ids('#media > [data-clip]:not(.waiting)');
  return ids('#media > [data-clip].waiting').filter((id) => !standing.includes(id));
}

/** Tells what the picture shows whenever that changes; the answer tells it once more. */
export function watchPicture(address: RenderAddress, tell: (picture: PictureReport) => void): () => void {
  let known = '';
  const look = () => {
    const picture = pictureOf(address);
    const text = JSON.stringify(picture);
    if (text !== known) tell(picture);
    known = text;
  };
  const changes = { childList: true, subtree: true, attributeFilter: ['class', 'style'] };
  new MutationObserver(look).observe(document.body, changes);
  return () => {
    known = '';
    look();
  };
}
