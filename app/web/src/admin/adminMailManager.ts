/*
 * Starts the mail desk. It joins the click tables of the desk's areas into one router, binds their
 * forms, puts the first e-mail on the canvas and then loads the lists from the server. On a page
 * without `adminConsole` it does none of this. `reload` repeats all the loads except that of the
 * audiences, and is also offered on window.
 */
import { askBeforeLeaving } from '../../../pages/shared/holdWindow.ts';
import { BROADCAST_CLICKS, bindBroadcasts, loadAudiences, loadCampaigns } from './broadcasts/broadcasts.ts';
import { BUILDER_CLICKS, startBuilder } from './broadcasts/builder.ts';
import { isKept } from './broadcasts/kept.ts';
import { bindTemplates, loadTemplates, TEMPLATE_CLICKS } from './broadcasts/templates.ts';
import { type Click, routeClicks } from './desk/clicks.ts';
import { closeByBackdrop, closeDialog, isDialogWritten } from './desk/dialogs.ts';
import { part, whenReady } from './desk/page.ts';
import { setSystemStatus } from './desk/status.ts';
import { turnedOff } from './desk/toast.ts';
import { activateView, followAddress, openView } from './desk/views.ts';
import { bindInbox, INBOX_CLICKS } from './inbox/inbox.ts';
import { loadInbox } from './inbox/loadInbox.ts';
import { loadOverview } from './inbox/overview.ts';
import { isReplyBegun } from './inbox/replyForm.ts';
import { loadAccounts } from './senders/senderList.ts';
import { bindSenders, SENDER_CLICKS } from './senders/senders.ts';
import { syncMail } from './senders/syncMail.ts';

const FRAME_CLICKS: Click[] = [
  ['data-close-dialog', ({ dataset }) => closeDialog(dataset.closeDialog!)],
  ['data-admin-target', ({ dataset }) => openView(dataset.adminTarget!, dataset.part)],
  ['data-admin-view', ({ dataset }) => activateView(dataset.adminView!)],
];

const reload = () => Promise.all([loadOverview(), loadInbox(), loadAccounts(), loadTemplates(), loadCampaigns()]);

/** Whether something was written on this page that is kept nowhere else. */
const isAnythingWritten = () => isDialogWritten() || isReplyBegun() || !isKept();

async function initialize(): Promise<void> {
  if (!document.getElementById('adminConsole')) return;
  routeClicks([
    ...FRAME_CLICKS,
    ...INBOX_CLICKS,
    ...BUILDER_CLICKS,
    ...SENDER_CLICKS,
    ...TEMPLATE_CLICKS,
    ...BROADCAST_CLICKS,
  ]);
  closeByBackdrop();
  bindInbox();
  bindSenders();
  bindTemplates();
  bindBroadcasts();
  startBuilder();
  followAddress();
  askBeforeLeaving(isAnythingWritten);

  // The promise is kept instead of being awaited at once, because the draft button needs it while
  // the loads are still under way.
  const loading = Promise.all([reload(), loadAudiences()]);
  // A draft's sender and audience must be offered first: for a few people, it would go to everybody.
  void turnedOff(part('loadDraft'), () => loading);
  const loaded = await loading;
  // `reload` gives an array of five results inside the outer one, so `loaded` has the shape [[a,
  // b, c, d, e], f] and flat() makes one list of six. Only a strict false counts as a failure,
  // which is what loadAudiences returns then; a single other result leaves the status alone.
  if (loaded.flat().every((answered) => answered === false)) setSystemStatus('Mail service unavailable', 'error');
}

Object.assign(window, { adminMailManager: { reload, activateView, syncMail } });
whenReady(initialize);
