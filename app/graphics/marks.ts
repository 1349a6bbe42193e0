/** How far letters with their marks reach above and below the line they stand on, in parts of the size. */
interface Reach {
  above: number;
  below: number;
}

const ink = document.createElement('canvas').getContext('2d')!;
const SIZE = 100;

function reachOf(element: HTMLElement, text: string): Reach {
  const { fontWeight, fontFamily } = getComputedStyle(element);
  ink.font = `${fontWeight} ${SIZE}px ${fontFamily}`;
  const { actualBoundingBoxAscent, actualBoundingBoxDescent } = ink.measureText(text);
  return { above: actualBoundingBoxAscent / SIZE, below: actualBoundingBoxDescent / SIZE };
}

/** What every design leaves free around a text: the accents and tails of Latin letters. */
const FREE: Reach = { above: 0.94, below: 0.22 };

/** Gives a text the room that its marks need, between its lines and around it. Answers how far apart lines were designed. */
export function leaveRoom(element: HTMLElement, text: string): number {
  element.style.lineHeight = '';
  const { above, below } = reachOf(element, text);
  const { fontSize, lineHeight } = getComputedStyle(element);
  const designed = Number.parseFloat(lineHeight) / Number.parseFloat(fontSize);
  element.style.lineHeight = String(Math.max(designed, above + below));
  element.style.paddingBlock = `${Math.max(0, above - FREE.above)}em ${Math.max(0, below - FREE.below)}em`;
  return designed;
}
