/*
 * Shows the conversation with one friend or team and sends text or templates into it. The messages
 * come from the server whole: load replaces the list on opening, at intervals, and after sending
 * or clearing. A message that carries a shareId offers its template for adding, and the select at
 * the bottom sends one of the operator's own.
 */
import { type FormEvent, useCallback, useEffect, useRef, useState } from 'react';
import { placeOf } from '../../../../shared/templateNames.ts';
import { keepLooking } from '../../../shared/keepLooking.ts';
import { attempt } from '../../../shared/notices.ts';
import { Delete } from '../../parts/Delete.tsx';
import { desk } from '../../state/desk.ts';
import {
  clearMessages,
  type Message,
  type Partner,
  readMessages,
  readTemplate,
  sendTemplate,
  write,
} from '../../state/people/people.ts';
import { addTemplate } from '../../state/templates.ts';

/** Messages of the service elsewhere reach no page by themselves. */
const LOOK_AGAIN_MS = 3000;

export function Chat({ partner, close }: { partner: Partner; close: () => void }) {
  const [messages, setMessages] = useState<Message[]>([]);
  const [text, setText] = useState('');
  // Bound to the partner, so a change of partner gives a new function and the effect below starts
  // over with it.
  const load = useCallback(async () => {
    const read = await attempt('The messages could not be read', () => readMessages(partner));
    // A failed read leaves the messages that are already shown.
    if (read) setMessages(read);
  }, [partner]);
  useEffect(() => {
    void load();
    // What keepLooking returns serves as the effect's cleanup, which ends the looking when the
    // chat closes or the partner changes.
    return keepLooking(load, LOOK_AGAIN_MS);
  }, [load]);
  // All items share this ref. React sets it as they mount, in order, so it ends up at the newest
  // one.
  const end = useRef<HTMLLIElement>(null);
  const count = messages.length;
  // Depends on the count and not on the list, which is a new array after each read; otherwise the
  // view would jump to the end every few seconds while somebody reads further up.
  useEffect(() => {
    if (count) end.current?.scrollIntoView();
  }, [count]);

  const send = async (event: FormEvent) => {
    event.preventDefault();
    setText(''); // for the next one
    if (await attempt('The message was not sent', () => write(partner, text))) return load();
    // Not sent, so the text goes back in front of what was typed meanwhile: 'Hello' failed and
    // 'there' typed gives 'Hello there'.
    setText((next) => (next ? `${text} ${next}` : text));
  };
  const clear = async () => {
    await attempt('The messages were not cleared', () => clearMessages(partner));
    // Read again after a failure too, so the list shows what the server really holds.
    await load();
  };
  return (
    <>
      <div className="line">
        <h3 dir="auto">{partner.name}</h3>
        {count > 0 && (
          <Delete remove={clear} question="Clear for everybody">
            Clear
          </Delete>
        )}
        <button type="button" className="link" onClick={close}>
          All friends and teams
        </button>
      </div>
      <ol className="messages">
        {messages.map((message) => (
          <li key={`${message.sender_id} ${message.timestamp}`} ref={end}>
            <small>
              {message.sender_name ?? message.sender_email} · {timeOf(message)}
            </small>
            <span dir="auto">{message.text}</span>
            {message.metadata?.shareId && <TakeTemplate shareId={message.metadata.shareId} />}
          </li>
        ))}
      </ol>
      <form className="line" onSubmit={send}>
        <input
          className="input"
          dir="auto"
          autoComplete="off"
          placeholder="Message"
          aria-label={`Message to ${partner.name}`}
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        <button type="submit" className="button" disabled={!text.trim()}>
          Send
        </button>
      </form>
      <GiveTemplate to={partner} sent={load} />
    </>
  );
}

const timeOf = ({ timestamp }: Message) =>
  new Date(timestamp).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });

function TakeTemplate({ shareId }: { shareId: string }) {
  const take = async () => {
    const template = await attempt('The template was not added', () => readTemplate(shareId));
    // Nothing is added when the shared template could not be read.
    if (template) await addTemplate(template);
  };
  return (
    <button type="button" className="link" onClick={take}>
      Add to the template browser
    </button>
  );
}

function GiveTemplate({ to, sent }: { to: Partner; sent: () => void }) {
  const templates = desk.use((state) => state.templates);
  // Maps the folder of each of the operator's own templates to the template. Two in one folder
  // would share a key, and the later one would stay.
  const own = new Map(
    [...templates.values()].flatMap((template) =>
      template.isUserTemplate ? [[placeOf(template.filename).folder, template]] : [],
    ),
  );
  if (!own.size) return null;
  const give = async (folder: string) => {
    await attempt('The template was not sent', async () => [await sendTemplate(to, own.get(folder)!)]);
    sent();
  };
  // The value is fixed to the empty one, so the select springs back after each choice and the same
  // template can be sent again. The options come from own, so the lookup in give finds its
  // template.
  return (
    <select className="input" aria-label="Send a template" value="" onChange={({ target }) => give(target.value)}>
      <option value="">Send one of your templates…</option>
      {[...own].map(([folder, { name }]) => (
        <option key={folder} value={folder}>
          {name}
        </option>
      ))}
    </select>
  );
}
