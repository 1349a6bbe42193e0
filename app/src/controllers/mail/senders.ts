/*
 * Lets administrators list, create, change, disable and test mail accounts. The routes hold no
 * rules of their own: they pass path id and body to the mail service and wrap what it returns as
 * JSON.
 */
import type { SenderAnswer, SendersAnswer } from '../../../shared/mail/senders.ts';
import type { MailService } from '../../services/mail/MailService.ts';
import { bodyOf } from '../answers.ts';
import { adminMailHandler } from './adminMailHandler.ts';

export const senderRoutes = (mail: () => MailService) => ({
  list: adminMailHandler((_request, response) => {
    response.json({ accounts: mail().listAccounts() } satisfies SendersAnswer);
  }),

  create: adminMailHandler((request, response) => {
    // The signed-in administrator's id goes along here, unlike with an update.
    const account = mail().createAccount(bodyOf(request), request.user?.id);
    response.status(201).json({ account } satisfies SenderAnswer);
  }),

  update: adminMailHandler((request, response) => {
    const account = mail().updateAccount(request.params.id, bodyOf(request));
    response.json({ account } satisfies SenderAnswer);
  }),

  disable: adminMailHandler((request, response) => {
    response.json({ success: true, account: mail().disableAccount(request.params.id) });
  }),

  test: adminMailHandler(async (request, response) => {
    // The result is spread last, so a `success` of its own would replace the one before it.
    response.json({ success: true, ...(await mail().testAccount(request.params.id)) });
  }),
});
