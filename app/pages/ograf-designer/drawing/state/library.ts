import type { DesignerDocument } from '../../../../shared/designer/document.ts';
import { sanitizeDesignerDocument, UnusableDesign } from '../../../../shared/designer/sanitizeDocument.ts';
import { slugOf } from '../../../../shared/designer/slug.ts';
import { placeOf, scopeOf } from '../../../../shared/templateNames.ts';
import { ApiError, get, request, wordsOf } from '../../../shared/api.ts';
import { createStore } from '../../../shared/store.ts';
import { bench, settle } from '../../bench.ts';
import { board, entitle, open, select } from './board.ts';
import { placementOf } from './placement.ts';

interface Refusal {
  words: string;
  /** Another name helps. */
  isName: boolean;
  /** Only a graphic that was drawn here can make room for another one. */
  isReplaceable: boolean;
  /** Layers at fault. */
  layers: readonly string[];
}

interface Stored {
  address: string;
  /** Another one after each save. */
  stamp: string;
}

interface Library {
  /** The folder in which the graphic lies; none before the first save. */
  slug: string | null;
  /** The team, or the account, whose folder it is: the artist may work in another team by now. */
  scope: string;
  /** The drawing in that folder, as this window left or found it. */
  known: Stored | null;
  savedAt: Date | null;
  isBusy: boolean;
  /** A graphic is on its way to the board, and would replace whatever was drawn meanwhile. */
  isOpening: boolean;
  /** Whether the first save asks for a name. */
  isAsking: boolean;
  refusal: Refusal | null;
  /** Why the graphic that was wanted isn't on the board. */
  missing: string;
}

const NEW: Library = {
  slug: null,
  scope: '',
  known: null,
  savedAt: null,
  isBusy: false,
  isOpening: false,
  isAsking: false,
  refusal: null,
  missing: '',
};
const LIBRARY_PATIENCE_MS = 120_000;
const TOO_LARGE = 'Together its photos are too large for one graphic. Take some of them out.';

export const library = createStore<Library>(NEW);

interface Listed {
  filename: string;
  /** As it may have been renamed since it was drawn. */
  name: string;
  templateDescriptor: { manifestUrl?: string | null; designerDurations?: unknown } | null;
}

const listed = () => get<Listed[]>('/api/templates');

/** The folder that a save replaces; none for one of several graphics that came in one package. */
function folderOf(manifestUrl: string): string | null {
  const { folder, file } = placeOf(`@ograf${manifestUrl}`);
  return file.includes('/') ? null : folder;
}

/** Empty when nothing lies there: answers that say so have a stamp, too. */
async function stampAt(address: string): Promise<string> {
  const { ok, headers } = await fetch(address, { method: 'HEAD' });
  return (ok && headers.get('ETag')) || '';
}

async function storedBeside(manifestUrl: string): Promise<Stored | null> {
  const address = manifestUrl.replace(/[^/]*$/, 'designer.json');
  const stamp = await stampAt(address).catch(() => '');
  return stamp ? { address, stamp } : null;
}

/** Tells whether the same work still lies on the bench: what arrives late must not get into another one. */
function stillHere(): () => boolean {
  const { turn } = bench.get();
  return () => bench.get().turn === turn;
}

/** Lays a graphic of the library on the board, by its name in the template list. */
export async function openGraphic(filename: string): Promise<void> {
  const isWanted = stillHere();
  library.set({ ...NEW, isBusy: true, isOpening: true });
  try {
    const graphic = (await listed()).find((each) => each.filename === filename);
    const manifest = graphic?.templateDescriptor?.manifestUrl;
    if (!manifest) throw new Error('This graphic is not in the library any more.');
    const known = await storedBeside(manifest);
    const address = manifest.replace(/[^/]*$/, `designer.json?${Date.now()}`);
    const document = await request<unknown>(address, { timeout: LIBRARY_PATIENCE_MS });
    if (!isWanted()) return;
    open(sanitizeDesignerDocument(document, graphic.name));
    library.set({ ...NEW, slug: folderOf(manifest), scope: scopeOf(`@ograf${manifest}`), known });
  } catch (error) {
    if (isWanted()) library.set({ ...NEW, missing: wordsOf(error) });
  }
}

export const forget = () => library.set(NEW);

/** Over the graphic that was opened, renamed or not; a new one needs a name first. */
export function save(): void {
  const { slug, isBusy } = library.get();
  if (isBusy || !board.get().document.layers.length) return;
  if (slug) void saveAgain();
  else library.set({ isAsking: true, refusal: null });
}

/** Over whatever lies there now. */
export const replace = () => store({}, library.get().slug!, true, library.get().scope);

async function saveAgain(): Promise<void> {
  const isWanted = stillHere();
  library.set({ isBusy: true, refusal: null });
  const isOlder = await isSavedElsewhere();
  if (!isWanted()) return;
  if (!isOlder) return replace();
  const words = 'Another window has saved this graphic since.';
  tellRefusal({ words, isName: false, isReplaceable: true, layers: [] });
}

async function isSavedElsewhere(): Promise<boolean> {
  const { known } = library.get();
  const stamp = known && (await stampAt(known.address).catch(() => ''));
  return Boolean(stamp) && stamp !== known!.stamp;
}

type Words = Pick<DesignerDocument, 'name' | 'description'>;

export function saveAsNew(words: Words, replaces: boolean): Promise<void> {
  const sourcePlacement = placementOf(board.get().document);
  return store({ ...words, sourcePlacement }, slugOf(words.name), replaces);
}

/** Saves the drawing, under a title that it takes on once that has worked. */
async function store(title: Partial<DesignerDocument>, slug: string, overwrite: boolean, scope = ''): Promise<void> {
  const isWanted = stillHere();
  const { document: drawn } = board.get();
  const document = { ...drawn, ...title };
  library.set({ isBusy: true, refusal: null });
  try {
    const { slug: folder, descriptor } = await send(document, slug, overwrite, scope);
    const known = await storedBeside(descriptor.manifestUrl);
    if (!isWanted()) return;
    const isDrawnOn = board.get().document !== drawn;
    entitle(title);
    board.set({ saved: isDrawnOn ? document : board.get().document });
    bench.set({ isChanged: isDrawnOn, leave: null });
    library.set({
      slug: folder,
      scope: scopeOf(`@ograf${descriptor.manifestUrl}`),
      known,
      savedAt: new Date(),
      isAsking: false,
      isBusy: false,
    });
    const all = await listed().catch(() => []);
    const own = all.find(({ templateDescriptor }) => templateDescriptor?.manifestUrl === descriptor.manifestUrl);
    if (isWanted()) settle(own?.filename);
  } catch (error) {
    const refusal = await refusalOf(error, document, slug);
    if (isWanted()) tellRefusal(refusal);
  }
}

function send(document: DesignerDocument, slug: string, overwrite: boolean, scope: string): Promise<Saved> {
  const { name, description } = document;
  // Here it is known which layer is at fault.
  sanitizeDesignerDocument(document, name);
  const body = { name, slug, description, document, overwrite };
  const headers = { 'X-Template-Scope': scope };
  return request<Saved>('/api/v1/ograf/designer', { body, headers, timeout: LIBRARY_PATIENCE_MS });
}

function tellRefusal(refusal: Refusal): void {
  library.set({ refusal, isBusy: false });
  if (!refusal.layers.length) return;
  library.set({ isAsking: false });
  const { selected } = board.get();
  if (!refusal.layers.some((id) => selected.includes(id))) select(refusal.layers.at(-1)!);
}

interface Saved {
  slug: string;
  descriptor: { manifestUrl: string };
}

async function refusalOf(error: unknown, document: DesignerDocument, slug: string): Promise<Refusal> {
  const isTaken = error instanceof ApiError && error.status === 409;
  const isTooLarge = error instanceof ApiError && error.status === 413;
  return {
    // The server knows the graphic by its folder.
    words: isTooLarge ? TOO_LARGE : wordsOf(error).replace(`"${slug}"`, `"${document.name.trim()}"`),
    isName: isTaken || (error instanceof ApiError && error.status === 400),
    isReplaceable: isTaken && (await isDrawnHere(slug)),
    layers: error instanceof UnusableDesign ? atFault(error, document) : [],
  };
}

async function isDrawnHere(slug: string): Promise<boolean> {
  const all = await listed().catch(() => []);
  return all.some(({ templateDescriptor }) => {
    const { manifestUrl, designerDurations } = templateDescriptor ?? {};
    return Boolean(designerDurations && manifestUrl?.startsWith('/UserTemplates/') && folderOf(manifestUrl) === slug);
  });
}

/** The layer that was refused, after the others that share its field. */
function atFault({ layer: position }: UnusableDesign, { layers }: DesignerDocument): string[] {
  const refused = position === undefined ? undefined : layers[position - 1];
  if (!refused) return [];
  const sameField = layers.filter((layer) => layer.editableField && layer.fieldName === refused.fieldName);
  return [...sameField.map(({ id }) => id).filter((id) => id !== refused.id), refused.id];
}
