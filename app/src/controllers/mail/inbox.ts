/*
 * Passes an administrator's inbox requests to the mail service, which is asked for anew through
 * `mail()` on each request. The inbox and the replies of a thread are handed to `answerSlices`,
 * the other answers leave as one JSON object. Source type and id come from the path through
 * `itemIn`, so the routes that concern one item name it in the same way.
 */
import type { Request } from 'express';
import type { InboxThread, ThreadMessage } from '../../../shared/mail/inbox.ts';
import type { MailService } from '../../services/mail/MailService.ts';
import { leadingInteger } from '../../utils/looseValues.ts';
import { answerSlices } from '../answerInSlices.ts';
import { bodyOf } from '../answers.ts';
import { adminMailHandler } from './adminMailHandler.ts';
import { sendOnce } from './sendOnce.ts';

export const inboxRoutes = (mail: () => MailService) => ({
  overview: adminMailHandler((_request, response) => {
    response.json({ overview: mail().getOverview() });
  }),

  list: adminMailHandler((_request, response) => answerSlices(response, 'items', mail().getInbox())),

  thread: adminMailHandler((request, response) => {
    const { thread, ...message } = mail().getThread(...itemIn(request));
    return answerSlices(response, 'replies', othersIn(thread, message), { message });
  }),

  markRead: adminMailHandler((request, response) => {
    // A body without `isRead` means read; an explicit `false` marks the item unread again.
    const { isRead = true } = bodyOf(request);
    mail().markInboxItem(...itemIn(request), Boolean(isRead));
    response.json({ success: true });
  }),

  reply: adminMailHandler(async (request, response) => {
    // Still a function here, so that `sendOnce` decides whether a mail goes out at all.
    const reply = () => mail().replyToInboxItem(...itemIn(request), bodyOf(request), request.user?.id);
    const message = await sendOnce(request, reply);
    response.json({ success: true, message });
  }),

  sync: adminMailHandler(async (request, response) => {
    response.json(await mail().syncInbox(bodyOf(request).accountId));
  }),
});

const itemIn = ({ params }: Request): [string, number] => [String(params.sourceType), leadingInteger(params.id)];

/** The rest of a thread, one message at a time: they can be long. */
function* othersIn(thread: Iterable<ThreadMessage>, { sourceType, id }: Omit<InboxThread, 'thread'>) {
  // A thread lists contact messages under a prefixed id: item 7 of source `contact` is left out as
  // `contact-7`, others by their plain id.
  const own = sourceType === 'contact' ? `contact-${id}` : id;
  for (const message of thread) if (message.id !== own) yield [message];
}
