import type { DeliveryAnswer, FullCampaign } from '../../../shared/mail/broadcasts.ts';
import type { MailService } from '../../services/mail/MailService.ts';
import { answerSlices } from '../answerInSlices.ts';
import { bodyOf } from '../answers.ts';
import { adminMailHandler } from './adminMailHandler.ts';
import { sendOnce } from './sendOnce.ts';

export const broadcastRoutes = (mail: () => MailService) => ({
  listTemplates: adminMailHandler((_request, response) => answerSlices(response, 'templates', mail().listTemplates())),

  createTemplate: adminMailHandler((request, response) => {
    response.status(201).json({ template: mail().createTemplate(bodyOf(request), request.user?.id) });
  }),

  updateTemplate: adminMailHandler((request, response) => {
    response.json({ template: mail().updateTemplate(request.params.id, bodyOf(request)) });
  }),

  deleteTemplate: adminMailHandler((request, response) => {
    mail().deleteTemplate(request.params.id);
    response.json({ success: true });
  }),

  audiences: adminMailHandler((_request, response) => {
    response.json({ audiences: mail().getAudiences() });
  }),

  list: adminMailHandler((_request, response) => {
    response.json({ campaigns: mail().listCampaigns() });
  }),

  campaign: adminMailHandler((request, response) => {
    response.json({ campaign: mail().getCampaign(request.params.id) });
  }),

  send: adminMailHandler(async (request, response) => {
    const send = () => mail().sendCampaign(bodyOf(request), request.user?.id);
    const campaign = await sendOnce(request, send);
    response.status(201).json({ ...deliveryOf(campaign), sent: campaign.sentCount });
  }),

  resume: adminMailHandler(async (request, response) => {
    const campaign = await mail().resumeCampaign(request.params.id, request.user?.id);
    response.json({ success: true, ...deliveryOf(campaign) });
  }),
});

const deliveryOf = (campaign: FullCampaign): DeliveryAnswer => ({
  campaign,
  sentCount: campaign.sentCount,
  failedCount: campaign.failedCount,
  recipientCount: campaign.totalCount,
});
