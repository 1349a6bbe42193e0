import type { GraphicData } from './graphicPage.ts';

/** What a command says beside the graphic's data. */
const ENVELOPE =
  `itemId template animation templateDescriptor instanceTransform hold holdFrom sentTo airedFor formerValues
  ndiVideo newsSuitePlaylistId`.split(/\s+/);
/** Settings that every graphic is given, unless it has a field of that name. */
const LOOK = 'placement colors newsSuitePalette font standardLogoWhiteUrl standardLogoRgbUrl'.split(' ');
/** What rows and the relay keep for themselves. */
const KEPT = `id data fields position duration renderTarget poolId playlistId insertAt startOffset rowName
  presenterText typedOver bucketId bucketName bucketType bucketDuration bucketCollapsed bucketStartFloor
  broadcast broadcastToken teamToken teamBroadcastToken`.split(/\s+/);
const TAKEN = new Set([...ENVELOPE, ...LOOK, ...KEPT]);
const MARK = 'field:';

/**
 * The key that carries a field in rows and commands: its own name, unless they mean something else by that. Graphics of
 * others have fields called "duration", "position" or "constructor".
 */
export const keyOfField = (name: string): string => (TAKEN.has(name) || name in Object.prototype ? MARK + name : name);

interface Descriptor {
  schema?: { properties?: object };
  /** The property, if any, is where the graphic looks for its placement. */
  position?: { property?: string | null };
}

/** All that the graphic itself is given of what a command carries. */
export function dataOf(command: Record<string, unknown>): GraphicData {
  const { schema, position } = Object(command.templateDescriptor) as Descriptor;
  const isOwnField = (name: string) => Object.hasOwn(schema?.properties ?? {}, name) && name !== position?.property;
  const given = Object.entries(command).filter(
    ([key]) => !ENVELOPE.includes(key) && !(LOOK.includes(key) && isOwnField(key)),
  );
  return Object.fromEntries(given.map(([key, value]) => [key.startsWith(MARK) ? key.slice(MARK.length) : key, value]));
}
