/*
 * Shows teams, friends, team invitations and unanswered requests in one list, with a form to ask a
 * new friend. The whole page draws from one `people` state, which is read on mount, again at an
 * interval, and after a change that went through. Choosing a team or a friend puts a partner into
 * `open`, and the chat then takes the place of the list until it is closed.
 */
import { type FormEvent, useCallback, useEffect, useState } from 'react';
import { keepLooking } from '../../../shared/keepLooking.ts';
import { attempt, note } from '../../../shared/notices.ts';
import {
  accept,
  befriend,
  decline,
  type Friend,
  join,
  type Partner,
  readPeople,
  stayOut,
  unfriend,
} from '../../state/people/people.ts';
import { Chat } from './Chat.tsx';

/** Invitations and questions of the service elsewhere reach no page by themselves. */
const LOOK_AGAIN_MS = 5000;

/**
 * Follows the return type of readPeople, so a change there shows up here as a type error.
 */
type People = Awaited<ReturnType<typeof readPeople>>;

/**
 * An empty name falls back to the address too, which `??` would not do.
 */
const nameOf = ({ name, email }: Friend) => name || email;
/**
 * The chat needs `friend_id`; the plain `id` only serves as the key of the row in the list.
 */
const partnerOf = (friend: Friend): Partner => ({ kind: 'friend', id: friend.friend_id, name: nameOf(friend) });

/** Friends and teams, and what one writes to them. */
export function People() {
  const [people, setPeople] = useState<People>();
  const [email, setEmail] = useState('');
  // Teams are stored here as they come from readPeople, while friends are first turned into a
  // partner by partnerOf.
  const [open, setOpen] = useState<Partner | null>(null);
  const load = useCallback(async () => setPeople(await attempt('Friends and teams could not be read', readPeople)), []);
  // The first read goes through attempt with a message for a failure; the repeated ones call
  // readPeople directly. What keepLooking returns is handed to React as the cleanup.
  useEffect(() => {
    void load();
    return keepLooking(() => readPeople().then(setPeople), LOOK_AGAIN_MS);
  }, [load]);
  // Both returns have to stay below the hooks, as React needs the same hooks in the same order at
  // each render.
  if (!people) return null;
  // People stays mounted behind the chat, so the list goes on being refreshed and a half-typed
  // address is still there afterwards.
  if (open) return <Chat partner={open} close={() => setOpen(null)} />;

  // A falsy result of attempt counts as a failure and leaves the list unread.
  const change = async (run: () => Promise<unknown>) => {
    if (await attempt('Nothing was changed', run)) await load();
  };
  // The address is cleared only after it was asked, so that after a failure it can be corrected
  // and sent again. Without preventDefault the browser would submit the form itself and load the
  // page anew.
  const ask = async (event: FormEvent) => {
    event.preventDefault();
    if (!(await attempt('Nobody was asked', () => befriend(email)))) return;
    note(`${email} was asked`);
    setEmail('');
    await load();
  };
  return (
    <>
      <ul className="kept">
        {people.teams.map((team) => (
          <Line key={`team ${team.id}`} name={team.name} kind="Team" open={() => setOpen(team)} />
        ))}
        {people.friends.map((friend) => (
          <Line
            key={friend.id}
            name={nameOf(friend)}
            kind={friend.email}
            open={() => setOpen(partnerOf(friend))}
            keys={[{ label: 'Remove', act: () => change(() => unfriend(friend)) }]}
          />
        ))}
        {people.invitations?.map((invitation) => (
          <Line
            key={`invitation ${invitation.id}`}
            name={invitation.team_name}
            kind={`${invitation.invited_by_name || invitation.invited_by_email} invites you to this team`}
            keys={[
              { label: 'Accept', act: () => change(() => join(invitation)) },
              { label: 'Decline', act: () => change(() => stayOut(invitation)) },
            ]}
          />
        ))}
        {people.requests.map((request) => (
          <Line
            key={request.id}
            name={nameOf(request)}
            kind="Asked, not answered yet"
            keys={[
              { label: 'Accept', act: () => change(() => accept(request)) },
              { label: 'Decline', act: () => change(() => decline(request)) },
            ]}
          />
        ))}
      </ul>
      {!people.invitations && <p>To see who invites you to a team, sign in again.</p>}
      <form className="line" onSubmit={ask}>
        <input
          className="input"
          type="email"
          placeholder="E-mail address of a friend"
          aria-label="E-mail address of a friend"
          value={email}
          onChange={(event) => setEmail(event.target.value)}
        />
        <button type="submit" className="button" disabled={!email.includes('@')}>
          Ask
        </button>
      </form>
    </>
  );
}

interface LineProps {
  name: string;
  kind: string;
  /**
   * Without it the main button of the row is disabled and only shows its text, as with invitations
   * and requests.
   */
  open?: () => void;
  /**
   * The label is also the React key, so two keys of one row need different labels.
   */
  keys?: { label: string; act: () => void }[];
}

const Line = ({ name, kind, open, keys = [] }: LineProps) => (
  <li>
    <button type="button" disabled={!open} onClick={open}>
      <b dir="auto">{name}</b>
      <small>{kind}</small>
    </button>
    {keys.map(({ label, act }) => (
      <button type="button" className="link" key={label} onClick={act}>
        {label}
      </button>
    ))}
  </li>
);
