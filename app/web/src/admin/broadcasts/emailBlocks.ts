import { randomId } from '../../../../pages/shared/randomId.ts';

/** One part of an e-mail, from the top to the bottom. */
export interface EmailBlock {
  id: string;
  type: string;
  /** A short line above the heading. */
  eyebrow?: string;
  heading?: string;
  text?: string;
  /** What stands on the button. */
  label?: string;
  /** Where the button leads, or where the picture lies. */
  url?: string;
  /** Says what a picture shows to whoever doesn't see it. */
  alt?: string;
  align: string;
  color: string;
  background: string;
  /** In pixels, on all sides; the height of a space. */
  padding: number;
}

type BlockField = Exclude<keyof EmailBlock, 'id' | 'type'>;

const LOOK: BlockField[] = ['color', 'background', 'padding'];

/** What can be changed in each kind. */
export const BLOCK_FIELDS: Record<string, BlockField[]> = {
  hero: ['eyebrow', 'heading', 'text', 'label', 'url', 'align', ...LOOK],
  text: ['heading', 'text', 'align', ...LOOK],
  image: ['url', 'alt', 'background', 'padding'],
  button: ['label', 'url', 'align', ...LOOK],
  divider: LOOK,
  spacer: ['background', 'padding'],
  footer: ['heading', 'text', 'align', ...LOOK],
};

const COMMON = { align: 'left', color: '#111827', background: '#ffffff', padding: 32 };

/** Each kind as it comes to the canvas. */
const presets = (website: string): Record<string, Partial<EmailBlock>> => ({
  hero: {
    eyebrow: 'TORVA / LIVE PRODUCTION',
    heading: 'A clearer signal from studio to screen.',
    text: 'Build, automate and deliver live graphics from one connected production workspace.',
    label: 'Explore Torva',
    url: `${website}/`,
    color: '#f4f7fb',
    background: '#0b111c',
    padding: 48,
  },
  text: {
    heading: 'Put the message first.',
    text: 'Write concise copy that gives the reader one clear idea and one useful next step.',
    color: '#263244',
  },
  image: {
    url: `${website}/images/screenshot-controller-current.png`,
    alt: 'Torva live production workspace',
    padding: 0,
  },
  button: { label: 'Open Torva', url: `${website}/`, color: '#03101b' },
  divider: { color: '#dce5ef', padding: 18 },
  spacer: { padding: 28 },
  footer: {
    heading: 'TORVA GRAPHICS',
    text: 'Live graphics and production control. You are receiving this email because you have a Torva account.',
    color: '#93a0b4',
    background: '#05080e',
  },
});

/** Its links and pictures lead to the website. */
export function makeBlock(type: string, website: string): EmailBlock {
  const kinds = presets(website);
  return { id: randomId(), type, ...COMMON, ...(kinds[type] ?? kinds.text) };
}

export const defaultBlocks = (website: string) =>
  ['hero', 'text', 'button', 'footer'].map((type) => makeBlock(type, website));
