/*
 * Takes the website's contact form at one address and hands it to the contact controller.
 */
import { ContactController } from '../controllers/ContactController.ts';
import { requireContactChallenge } from '../middleware/ContactChallenge.ts';
import type { ServerContext } from './context.ts';

/** The messages that visitors of the website send. */
export function registerContactForm({ app, container }: ServerContext): void {
  const contacts = new ContactController(container.resolve('contactService'));
  // The challenge stands first, so it can refuse a post before submit runs.
  app.post('/api/contact', requireContactChallenge, contacts.submit);
}
