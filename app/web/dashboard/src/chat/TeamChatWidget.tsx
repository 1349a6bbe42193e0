/*
 * Shows the active team's chat as a launcher button or, once opened, as a panel with the messages
 * and a form. `useTeamChat` holds the entries and talks to the server, while the typed text and
 * the open state live here, so closing the panel keeps a draft. `Messages` draws the entries and
 * tells own ones by the e-mail address.
 */
import { MessageSquare, Send, Trash2, X } from 'lucide-react';
import { type FormEvent, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { Button } from '../kit/Button.tsx';
import { Input } from '../kit/Field.tsx';
import type { ChatEntry } from './messages.ts';
import { useTeamChat } from './useTeamChat.ts';
import './chat.css';

const QUESTION = 'Clear this chat for everybody in the team?';

/** The chat of the active team. Who has none sees nothing of it. */
export function TeamChatWidget({ email }: { email: string }) {
  const { teamId, entries, send, clear } = useTeamChat();
  const [text, setText] = useState('');
  const [isOpen, setOpen] = useState(false);
  const launcher = useRef<HTMLButtonElement>(null);
  const input = useRef<HTMLInputElement>(null);
  // Has to stand after the hooks, since React needs the same ones in each render. The id is set
  // only after the history has been asked for.
  if (!teamId) return null;

  const turn = (isOpen: boolean) => {
    // Rendered at once, since the input and the launcher are never there together: without this
    // the ref would still be empty when the focus moves.
    flushSync(() => setOpen(isOpen));
    (isOpen ? input : launcher).current?.focus();
  };
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // Blank text isn't sent, and after a failure the text stays in the input for another try.
    if (!text.trim() || !(await send(text))) return;
    setText((typed) => (typed === text ? '' : typed)); // the next message may have been begun
  };

  if (!isOpen) {
    return (
      <button type="button" className="chat-launcher" aria-label="Team Chat" ref={launcher} onClick={() => turn(true)}>
        <MessageSquare size={22} />
      </button>
    );
  }
  return (
    <section className="chat" aria-label="Team Chat">
      <header>
        <b>Team Chat</b>
        {entries.length > 0 && (
          <Button variant="ghost" size="icon" aria-label="Clear" onClick={() => confirm(QUESTION) && clear()}>
            <Trash2 size={18} />
          </Button>
        )}
        <Button variant="ghost" size="icon" aria-label="Close" onClick={() => turn(false)}>
          <X size={18} />
        </Button>
      </header>
      <Messages entries={entries} ownEmail={email} />
      <form onSubmit={submit}>
        <Input
          dir="auto"
          placeholder="Type a message..."
          ref={input}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
        <Button type="submit" variant="secondary" size="icon" aria-label="Send">
          <Send size={18} />
        </Button>
      </form>
    </section>
  );
}

function Messages({ entries, ownEmail }: { entries: ChatEntry[]; ownEmail: string }) {
  const list = useRef<HTMLOListElement>(null);
  // Each new array scrolls the list to its newest message, as does opening the panel. Without
  // entries there is no list, and nothing happens.
  useEffect(() => void list.current?.scrollTo(0, list.current.scrollHeight), [entries]);
  if (!entries.length) return <p>No messages yet.</p>;
  return (
    <ol ref={list}>
      {entries.map(({ sender, content }, index) => (
        <li key={index} className={sender === ownEmail ? 'own' : undefined}>
          <small>{sender === ownEmail ? 'Me' : sender}</small>
          <span dir="auto">{content}</span>
        </li>
      ))}
    </ol>
  );
}
