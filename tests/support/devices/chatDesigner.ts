/*
 * Plays the model behind the chat provider, with fixed answers chosen by words in the prompt and
 * by the layers that the document has. It keeps nothing between calls: whether this is a second
 * try, and what was wished at first, is read from the request's own messages.
 */
import { setTimeout } from 'node:timers/promises';
import { type ChatReply, type ChatRequest, readAsked } from './chatProvider.ts';

/**
 * The animations refer to layers by the ids given above them, so they come last. The name fades in
 * at once, the role 150 ms later.
 */
const LOWER_THIRD = [
  {
    type: 'create',
    id: 'plate',
    layerType: 'rect',
    name: 'Plate',
    style: { x: 80, y: 830, width: 860, height: 150, fill: '#f6edd6', roundness: 0 },
  },
  {
    type: 'create',
    id: 'edge',
    layerType: 'rect',
    name: 'Edge',
    style: { x: 80, y: 830, width: 16, height: 150, fill: '#1f8a83', roundness: 0 },
  },
  {
    type: 'create',
    id: 'guest',
    layerType: 'text',
    name: 'Name',
    text: 'Guest name',
    fieldName: 'guest',
    style: { x: 124, y: 842, width: 790, height: 76, fontSize: 54, fontWeight: 700, fill: '#10403c' },
  },
  {
    type: 'create',
    id: 'role',
    layerType: 'text',
    name: 'Role',
    text: 'Role or title',
    fieldName: 'role',
    style: { x: 124, y: 914, width: 790, height: 50, fontSize: 32, fontWeight: 500, fill: '#16544f' },
  },
  { type: 'animate', id: 'guest', phase: 'intro', kind: 'slide', direction: 'right', duration: 500, distance: 60 },
  ...['guest', 'role'].map((id, i) => ({
    type: 'animate',
    id,
    phase: 'intro',
    kind: 'fade',
    duration: 400,
    delay: 150 * i,
  })),
];

/** Knows one lower third and one change, and how to go wrong. */
export async function answerAsDesigner(request: ChatRequest): Promise<ChatReply> {
  const { prompt = '', document, error } = readAsked(request);
  if (!document && !error) return { says: 'OK' };
  // A retry ends with an error, so the wish and its layers come from the latest message that held
  // a document. Stringifying the content escapes the quotes of the JSON inside it, hence the
  // backslashes in the search.
  const first = request.messages.findLast(({ content }) => JSON.stringify(content).includes('\\"document\\"'));
  const asked = first ? readAsked({ ...request, messages: [first] }) : { prompt, document };
  const words = asked.prompt ?? '';
  // An update of a layer that doesn't exist. "wrong" gets it only until an error comes back,
  // "never" each time.
  if (/never/i.test(words) || (/wrong/i.test(words) && !error)) {
    return { says: { summary: 'A little wrong.', operations: [{ type: 'update', id: 'nobody', style: {} }] } };
  }
  if (/busy/i.test(words)) return { status: 429, headers: { 'Retry-After': '8' }, body: {} };
  if (/slow/i.test(words)) await setTimeout(20_000);
  const { layers = [], selection = [] } = asked.document ?? {};
  if (!layers.length)
    return { says: { summary: 'Built a lower third with name and role as fields.', operations: LOWER_THIRD } };
  // Without a selection, all layers move. y grows downwards, so -40 lifts a plate from 830 to 790.
  const ids = selection.length ? selection : layers.map(({ id }) => id);
  const operations = [{ type: 'move', ids, dx: 40, dy: -40 }];
  return { says: { summary: 'Moved it a little to the right, and up.', operations } };
}
