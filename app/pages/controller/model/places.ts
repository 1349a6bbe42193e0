import {
  type Air,
  afterCommand,
  isWebPage,
  makesRoom,
  type OnAir,
  type Output,
  outputsOf,
  staysHere,
} from '../../../shared/air.ts';
import type { Placement } from '../../../shared/graphicPage.ts';
import { covers, isSeen } from '../../../shared/media.ts';
import type { GraphicCommand } from '../../../shared/protocol.ts';
import { playCommand } from './clip.ts';
import { placementOf } from './command.ts';
import { isOver } from './page.ts';
import { beginOf, isMovedAsWhole, isPlaced, readPlacement, type Size } from './placement.ts';
import { keyOf, lengthOf, type Row, type RowType, typeOf } from './rundown.ts';
import type { Scene } from './scene.ts';
import type { Template } from './templates.ts';

/** A graphic that goes out, and where. */
export interface Leaving {
  key: string;
  outputs: readonly Output[];
}

type Around = Pick<Scene, 'air' | 'templates' | 'look'>;

/** What stands in the same place as a row, on the outputs that the row goes to: it has to make room. */
export function inPlaceOf(row: Row, { air, templates, look }: Around): Leaving[] {
  const type = typeOf(row);
  if (type !== 'graphic') return hiddenBy(row, type, air);
  const template = templates.get(row.template);
  const place = isPlaced(template)
    ? { ...placementOf(row, template, look), ...reachOf(template) }
    : frameOf(template, lengthOf(row));
  const placeOf = ({ command }: OnAir) => {
    const shown = templates.get(command.template);
    if (!isPlaced(shown)) return frameOf(shown, command.hold);
    // A caller from outside needn't say where it stands.
    const placement = command.placement ?? (shown && readPlacement(shown.defaultPlacement));
    return placement && { ...placement, ...reachOf(shown) };
  };
  return neighboursOf(row, air).filter(({ item }) => !staysHere(item.command) && isSame(place, placeOf(item)));
}

/**
 * What fills the frame makes room only for its like, which lies in the same bucket: snow falls over a title, and credits
 * roll over a background. What has a length only passes.
 */
const frameOf = (template: Template | undefined, length: number | undefined) =>
  length ? undefined : (template?.bucket?.bucket_name ?? template?.filename);

/** The place of clips and web pages is the whole frame. Of pages there is one at a time, wherever it is. */
function hiddenBy(row: Row, type: RowType, air: Air): Leaving[] {
  const neighbours = neighboursOf(row, air);
  const clips = neighbours.filter(({ item }) => item.command.ndiVideo && isSeen(item.command.ndiVideo));
  if (type === 'clip')
    return covers(playCommand(row).ndiVideo) ? [...clips, ...neighbours.filter(({ item }) => isWebPage(item))] : [];
  if (type !== 'page') return [];
  const others = [...air].filter(([key, item]) => isWebPage(item) && key !== keyOf(row));
  return [...clips, ...others.map(([key, { outputs }]) => ({ key, outputs }))];
}

/** What still has to be told to go out with a command: all else makes room by itself. */
export function leftToTell(
  command: GraphicCommand,
  { renderTarget }: Row,
  out: readonly Leaving[],
  air: Air,
): Leaving[] {
  const after = afterCommand(air, command, renderTarget, 0);
  return out.filter(({ key, outputs }) => {
    const item = after.get(key);
    return item?.outputs.some((output) => outputs.includes(output)) && !makesRoom(item, { command });
  });
}

/** What clips that are seen have in common: an opaque one leaves none behind it, also of those that it couldn't know. */
const PICTURE_GROUP = 'picture';

/** What plays a clip: those that make room for it stay until it shows, and leave by that. */
export function takeOver(row: Row, out: readonly Leaving[], late = 0) {
  const { ndiVideo, ...play } = playCommand(row, late);
  if (!isSeen(ndiVideo)) return { ...play, ndiVideo };
  const group = { sourceGroupId: PICTURE_GROUP, replaceGroupOnReady: covers(ndiVideo) };
  return { ...play, ndiVideo: { ...ndiVideo, ...group, replaces: out.map(({ key }) => key) } };
}

/** What a graphic lies over when it fills the frame, and what it may cover when somebody else drew one of the two. */
export function beneath(row: Row, { air, templates }: Around): Leaving[] {
  const type = typeOf(row);
  const isPageOver = type === 'page' && isOver(row);
  if (type !== 'graphic' && !isPageOver) return [];
  const template = templates.get(row.template);
  return neighboursOf(row, air).filter(({ item }) => {
    const { command } = item;
    const shown = templates.get(command.template);
    if (isPageOver) return !staysHere(command);
    if (isWebPage(item)) return !isPlaced(template) && !isOver(command);
    if (!isPlaced(template)) return !command.ndiVideo || isSeen(command.ndiVideo);
    return !command.ndiVideo && isPlaced(shown) && (isMovedAsWhole(template) || isMovedAsWhole(shown));
  });
}

/** What lies over a row: the page over a graphic or a transparent clip, and what fills the frame over clips and pages. */
export function above(row: Row, { air, templates }: Around): Leaving[] {
  const type = typeOf(row);
  const clip = type === 'clip' ? playCommand(row).ndiVideo : undefined;
  const isUnder = ({ command }: OnAir) =>
    clip ? isSeen(clip) && !covers(clip) : type === 'graphic' && isOver(command);
  const fillsFrame = ({ command }: OnAir) => !command.ndiVideo && !isPlaced(templates.get(command.template));
  const isPicture = clip ? isSeen(clip) : type === 'page' && !isOver(row);
  return neighboursOf(row, air).filter(({ item }) => (isWebPage(item) ? isUnder(item) : isPicture && fillsFrame(item)));
}

/** Everything on the outputs that a row goes to. */
export function neighboursOf(row: Row, air: Air) {
  if (typeOf(row) === 'cut') return [];
  return [...air].flatMap(([key, item]) => {
    const outputs = item.outputs.filter((output) => outputsOf(row.renderTarget).includes(output));
    return key !== keyOf(row) && outputs.length ? [{ key, outputs, item }] : [];
  });
}

/** The height of the lowest plate: what a graphic covers at least, in both directions, from where it stands. */
const LEAST = 56;

interface Reach extends Size {
  /** The graphic whose frame is moved: only its like is known to stand in the same place. */
  frame?: string;
}

/** How far a graphic reaches from where it stands, where its manifest says so. */
function reachOf(template: Template | undefined): Reach {
  const { schema, position } = template?.templateDescriptor ?? {};
  const { v_width: width = LEAST, v_height: height = LEAST } = schema?.properties?.[position?.property ?? ''] ?? {};
  return isMovedAsWhole(template) ? { width, height, frame: template!.filename } : { width, height };
}

type Place = (Placement & Reach) | string | undefined;

/** Whether two graphics lie on each other, from whatever corners they are placed. */
function isSame(one: Place, other: Place): boolean {
  if (typeof one !== 'object' || typeof other !== 'object') return one !== undefined && one === other;
  if (one.frame !== other.frame) return false;
  const [a, b] = [beginOf(one, one), beginOf(other, other)];
  return a.x < b.x + other.width && b.x < a.x + one.width && a.y < b.y + other.height && b.y < a.y + one.height;
}
