/*
 * Checks the name, address and message of the contact form, hands them to the contact service, and
 * answers with a new challenge whether the message was accepted or refused.
 */
import { createChallenge } from '../middleware/ContactChallenge.ts';
import type { ContactService } from '../services/ContactService.ts';
import { isEmailAddress } from '../utils/emailAddress.ts';
import { isRefusal, messageOf, refusal } from '../utils/errors.ts';
import { typedText } from '../utils/looseValues.ts';
import { bodyOf, type Told, telling } from './answers.ts';

const LONGEST_NAME = 120;
const LONGEST_MESSAGE = 5000;
/**
 * Spells out LONGEST_MESSAGE, so the two have to change together.
 */
const INVALID = 'Enter a valid name, email address and message (up to 5,000 characters).';

/** Takes the messages of the website's contact form. Each answer brings the question for the next one. */
export class ContactController {
  constructor(private readonly contacts: ContactService) {}

  readonly submit = telling({ tell: withChallenge }, (request, response) => {
    const form = bodyOf(request);
    const [name, email, message] = [typedText(form.name), typedText(form.email), typedText(form.message)];
    if (!isWithin(name, LONGEST_NAME) || !isEmailAddress(email) || !isWithin(message, LONGEST_MESSAGE)) {
      throw refusal(INVALID);
    }
    this.contacts.submitContact(name, email, message);
    response.json({ success: true, message: 'Message sent successfully', challenge: createChallenge() });
  });
}

/**
 * Turns a refusal into a 400 with its reason and a new challenge, so the form can be sent again
 * without loading the page anew. Other errors give undefined, which leaves them to telling.
 */
function withChallenge(error: unknown): Told | undefined {
  if (!isRefusal(error)) return undefined;
  return { status: 400, body: { error: messageOf(error), challenge: createChallenge() } };
}

/**
 * Both limits count as within: a name of 1 or 120 characters passes, an empty one or one of 121
 * doesn't.
 */
const isWithin = (text: string, longest: number) => text.length > 0 && text.length <= longest;
