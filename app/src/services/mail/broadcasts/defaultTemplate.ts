/*
 * Supplies the wording and look of a starter broadcast, as HTML and as plain text with the same
 * short message. Both bodies carry {{name}} and {{unsubscribe_url}}; a template literal leaves
 * double braces alone, so they stay literal here until personalMail replaces them for each reader
 * of a campaign.
 */
import type { WrittenTemplate } from '../../../repositories/mail/TemplateRepository.ts';

/**
 * Lands inside a style attribute in double quotes, so a double quote in here would end that
 * attribute early. The link in the same cell repeats #93a0b4 and must change along with it to
 * match.
 */
const FOOTER = 'font: 400 12px/1.6 Arial, sans-serif; color: #93a0b4';

/** Mail programs know tables, and styles that stand in the markup; little else looks the same in all of them. */
const html = `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="dark">
<title>A new signal from Torva</title>
</head>
<body style="margin: 0; padding: 0; background: #05080e">
<table role="presentation" width="100%" cellspacing="0" cellpadding="0" border="0" bgcolor="#05080e" style="width: 100%; background: #05080e">
<tr><td align="center" style="padding: 24px 12px">
<table role="presentation" width="600" cellspacing="0" cellpadding="0" border="0" bgcolor="#0b111c" style="width: 100%; max-width: 600px; background: #0b111c; text-align: left">
<tr><td style="padding: 20px 40px; border-bottom: 1px solid #1d2838; font: 700 11px/1.3 Arial, sans-serif; letter-spacing: 1.6px; color: #57b8ff">TORVA / SIGNAL UPDATE</td></tr>
<tr><td style="padding: 44px 40px 48px">
<p style="margin: 0 0 12px; font: 400 14px/1.4 Arial, sans-serif; color: #93a0b4">Broadcast ready</p>
<h1 style="margin: 0 0 20px; font: 700 36px/1.1 Arial, sans-serif; letter-spacing: -0.7px; color: #f4f7fb">A new signal from Torva.</h1>
<p style="margin: 0; font: 400 16px/1.7 Arial, sans-serif; color: #d5dce6">Hi {{name}}, replace this copy with your update and build the rest of the email in the Torva editor.</p>
</td></tr>
<tr><td style="padding: 20px 40px 24px; border-top: 1px solid #1d2838; ${FOOTER}">Torva Graphics · Professional broadcast workflows<br><a href="{{unsubscribe_url}}" style="color: #93a0b4; text-decoration: underline">Unsubscribe</a></td></tr>
</table>
</td></tr>
</table>
</body>
</html>`;

/**
 * personalMail fills placeholders in the two bodies but passes a campaign's subject on as it is,
 * so {{name}} would stay unfilled there. It appends a missing unsubscribe link to HTML only; the
 * text has its link through its own placeholder.
 */
export const defaultTemplate: WrittenTemplate = {
  name: 'Torva signal update',
  subject: 'A new signal from Torva',
  html,
  text: 'Hi {{name}},\n\nReplace this copy with your update.\n\nUnsubscribe: {{unsubscribe_url}}',
};
