/*
 * Puts together the nodemailer settings for Outlook.com's SMTP server and has the frame open the
 * transport.
 */
import type { XOAuth2Options } from 'nodemailer/lib/xoauth2';
import type { MailFrame, MailTransport } from '../MailFrame.ts';
import { NOTHING_FROM_HERE, ONE_CONNECTION } from '../transportSettings.ts';

/**
 * This port begins in plain text, hence `secure: false` below; `requireTLS` ends the connection if
 * it can't be upgraded before the login.
 */
export const MICROSOFT_SMTP = { host: 'smtp-mail.outlook.com', port: 587 };

/** Sends as an Outlook.com mailbox, with an access token or with what provides one. */
export const microsoftTransport = (
  frame: MailFrame,
  email: string,
  credentials: Pick<XOAuth2Options, 'accessToken' | 'provisionCallback'>,
): Promise<MailTransport> =>
  frame.openTransport({
    ...ONE_CONNECTION,
    ...NOTHING_FROM_HERE,
    ...MICROSOFT_SMTP,
    secure: false,
    requireTLS: true,
    auth: { type: 'OAuth2', user: email, ...credentials },
    connectionTimeout: 15_000,
    greetingTimeout: 15_000,
    socketTimeout: 30_000,
  });
