import type { EmailBlock } from '../broadcasts/emailBlocks.ts';
import type { DeskAudience, DeskCampaign, DeskTemplate } from '../broadcasts/records.ts';
import type { DeskMessage } from '../inbox/deskMessage.ts';
import type { DeskSender } from '../senders/deskSender.ts';

export const VALID_VIEWS = ['mail', 'broadcasts', 'templates', 'senders', 'users', 'teams'] as const;
export type View = (typeof VALID_VIEWS)[number];

/** What the mail desk shows, as long as the page is open. */
export const state = {
  view: 'mail' as View,

  inbox: [] as DeskMessage[],
  inboxFilter: 'all' as 'all' | 'unread' | 'replied',
  sourceFilter: 'all' as 'all' | 'contact' | 'email',
  search: '',
  selectedMessage: undefined as DeskMessage | undefined,

  accounts: [] as DeskSender[],

  templates: [] as DeskTemplate[],
  audiences: [] as DeskAudience[],
  campaigns: [] as DeskCampaign[],
  reviewOpen: false,

  blocks: [] as EmailBlock[],
  selectedBlockId: undefined as string | undefined,
  /** The e-mail's source, when it isn't made of blocks; the empty text counts. */
  customHtml: undefined as string | undefined,
  /** The template that the e-mail came from. */
  activeTemplateId: undefined as number | undefined,
  builderView: 'build' as 'build' | 'html' | 'preview',
  previewDevice: 'desktop' as 'desktop' | 'mobile',
};
